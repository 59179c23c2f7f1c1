#pragma once

#include <functional>

#include "toolkit/shell/window.h"
#include "toolkit/view/view.h"

namespace torvale {

// In place of the desktop's title bar: moves the window, and has its buttons.
struct WindowBar {
    static constexpr double kHeight = 32;
    static constexpr bool apart = true;  // no arrow key comes upon the button that closes it

    const Cell<WindowState>* state;
    std::function<void(const WindowState&)> set;
    std::function<void()> move;
    std::function<void()> close;

    View build() const;
};

}  // namespace torvale
