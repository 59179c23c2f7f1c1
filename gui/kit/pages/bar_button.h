#pragma once

#include <functional>
#include <string>

#include "kit/controls/button.h"
#include "toolkit/boxes/pages.h"

namespace torvale {

// In the bar of a page. While pages move it stays where it is, above them all, and comes and goes
// there. One that takes the place of another melts with it into one button.
struct BarItem {
    std::string name;
    View child;

    double bleed() const { return 64; }
    Size layout(Box& box, Size offered) const;
    void paint(Box& box, Canvas& canvas) const;
};

struct BarButton {
    static constexpr double size = 44;
    std::string name;
    Glyph glyph;
    std::function<void()> on_tap = {};
    View build() const { return BarItem{name, RoundButton{name, glyph, on_tap, false, size, 24}}; }
};

// The main deed of a page.
struct BarDeed {
    std::string name;
    std::function<void()> on_tap = {};
    View build() const;
};

}  // namespace torvale
