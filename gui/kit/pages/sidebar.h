#pragma once

#include <functional>
#include <vector>

#include "kit/pages/dock.h"

namespace torvale {

// The main places at the side of a wide window: as icons, or opened with their names. In a window
// that isn't so wide, it opens over the page and closes after a choice. A narrow one has none: it
// leaves, and comes back, as the window's width changes.
struct Sidebar {
    static constexpr double closed = 48, opened = 220, narrow = 600, roomy = 840;
    std::vector<Dock::Item> items;
    size_t selected = 0;
    std::function<void(size_t)> on_select;
    bool open = true;                 // in a roomy window
    std::function<void()> on_toggle;  // asks for the other state there
    View page;

    std::vector<View> children = make();
    Size layout(Box& box, Size offered) const;
    void paint(Box& box, Canvas& canvas) const;
    Claim press(Box& box, const Input& input) const;
    Claim press_key(Box& box, const Input& input) const;

  private:
    std::vector<View> make() const;
};

}  // namespace torvale
