#pragma once

#include <functional>
#include <string>

#include "toolkit/boxes/theme.h"

namespace torvale {

// A part of a control that can be reached and pressed by keys. The control itself hears the
// pointer.
struct KeyTarget {
    static constexpr bool presses = true;
    std::string name;
    std::function<void()> on_tap;
    double radius = 12;
    Role role = Role::menu_item;
    bool checked = false;

    Access access(Box&) const { return {role, name, {}, bool(on_tap), checked}; }

    Size layout(Box&, Size offered) const { return offered; }
    void paint(Box& box, Canvas& canvas) const {
        if (!box.focused()) return;
        canvas.fill(box.area(), theme().text.fade(0.1), radius);
        canvas.frame(box.area(), theme().primary, 2, radius);
    }
    Claim press_key(Box&, const Input& input) const {
        if (!on_tap || !input.is_tap_key()) return Claim::no;
        on_tap();
        return Claim::sure;
    }
};

}  // namespace torvale
