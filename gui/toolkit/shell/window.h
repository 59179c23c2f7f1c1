#pragma once

#include <functional>
#include <memory>
#include <string>

#include "async/loop.h"
#include "toolkit/view/ui.h"

namespace torvale {

// Begins what windows need, once in a program and before its runtime. Pictures need none of it.
void start_windows(int& count, char** arguments);

// What task bars show for the program's windows, drawn in a square of each size that they may want.
// Some show what stands in the program's desktop entry instead, which has this name.
void set_program_icon(const std::string& entry,
                      const std::function<void(Canvas&, double size)>& draw);

// The window system's loop as the host of ours, on the same thread:
// `runtime.run(program(), host_windows)`.
void host_windows(Loop& loop);

struct WindowState {
    bool shown = true, minimized = false, maximized = false, full_screen = false, on_top = false;
    Rect place;              // while it is neither maximized nor full_screen
    double scale = 1;        // so many pixels from the corner of all screens is a place's one
    bool has_focus = false;  // isn't set, but given by the user
    bool is_free = true;     // to choose its place and to stay on top; up to the desktop, too

    bool is_seen() const { return shown && !minimized; }

    bool operator==(const WindowState&) const = default;
};

class Backdrop;

struct WindowStart {
    bool has_frame = true;  // without one, the Ui draws a bar and calls `Window::move`
    bool is_shown = true;
};

// Shows a Ui on the desktop for as long as it lives, on screens of any scale. Nothing runs while
// nothing moves.
class Window {
  public:
    Window(Ui& ui, const std::string& title, Size size, WindowStart start = {});
    ~Window();

    const Cell<WindowState>& state() const { return state_; }
    void set(const WindowState& state);  // moved to one screen unless they show all of it
    void set_least_size(Size size);
    void move();  // follows the pointer until it is released

    // Shows it in front of others, with the keyboard. The token is the desktop's, if it has given
    // one to whoever wants that.
    void raise(const std::string& token = "");

    // Where the Ui has painted nothing or less than all, one looks through the window. That is only
    // done where the desktop softens what lies behind: `lets_through` tells it.
    void let_through(bool wanted);
    const Cell<bool>& lets_through() const { return lets_through_; }

    // Nothing closes by itself: who owns the window decides.
    std::function<void()> on_close = [] {};
    std::function<void()> on_quit = [this] { on_close(); };  // as the user's session ends
    std::function<void()> on_first_frame = [] {};

  private:
    class Surface;

    void adapt();  // to what the desktop shows behind it

    Ui& ui_;
    Cell<WindowState> state_;
    Cell<bool> lets_through_ = false;
    bool wants_through_ = false;
    std::unique_ptr<Backdrop> backdrop_;  // of a window without a frame
    std::unique_ptr<Surface> surface_;
};

}  // namespace torvale
