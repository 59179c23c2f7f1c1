#pragma once

#include <functional>
#include <memory>
#include <string>

#include "async/loop.h"
#include "toolkit/view/ui.h"

namespace torvale {

// Begins what windows need, once in a program and before its runtime. Pictures need none of it.
void start_windows(int& count, char** arguments);

// The window system's loop as the host of ours, on the same thread:
// `runtime.run(program(), host_windows)`.
void host_windows(Loop& loop);

// Shows a Ui on the desktop for as long as it lives. Nothing runs while nothing moves.
class Window {
  public:
    Window(Ui& ui, const std::string& title, Size size);
    ~Window();

    // Nothing closes by itself: who owns the window decides.
    std::function<void()> on_close = [] {};
    std::function<void()> on_first_frame = [] {};

  private:
    class Surface;

    std::unique_ptr<Surface> surface_;
};

}  // namespace torvale
