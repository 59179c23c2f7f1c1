#pragma once

#include <algorithm>
#include <cmath>

#include "toolkit/boxes/theme.h"

namespace torvale {

// Something soft that can be pressed: it swells below the pointer and leans after it.
struct Elastic {
    double grow = 16;        // of its longer side
    double reach = 0;        // it leans less than so far; 0: as suits its size
    bool from_edge = false;  // leans only after a pointer that has left it
    View child;

    struct State {
        bool down = false, settles = false;
        Point pull;
        Rect seen;  // where it's painted
    };
    // What is under a point, as it's seen.
    static Point below(Box& box, Point at) {
        const Rect& seen = box.state<State>().seen;
        if (seen.empty()) return at;
        return {(at.x - seen.x) * box.size.width / seen.width,
                (at.y - seen.y) * box.size.height / seen.height};
    }
    bool holds(Box& box, Point at) const {
        Box& shown = *box.children[0];
        return shown.view->holds(shown, at - shown.at);
    }
    double bleed() const { return grow + (reach ? reach : 40); }
    void paint(Box& box, Canvas& canvas) const {
        auto& s = box.state<State>();
        const Rect area = box.area();
        const double held = box.animate("lift", s.down || s.settles, springs::press);
        // A short tap swells as far as a long one.
        if (!s.down && held > 0.975 && std::exchange(s.settles, false)) box.clock();
        const double hovered = box.animate("hover", box.hovered() ? 0.4 : 0, springs::settle);
        const double lift = held + (1 - held) * hovered;
        const Spring& follow = s.down ? springs::follow : springs::press;
        const Point pull{box.animate("x", s.pull.x, follow), box.animate("y", s.pull.y, follow)};
        const double size = 1 + lift * std::min(grow / std::max(area.width, area.height), 0.25);
        const double across = size * (1 + std::abs(pull.x) / area.width / 2),
                     down = size * (1 + std::abs(pull.y) / area.height / 2);
        s.seen = {area.width * (1 - across) / 2 + pull.x, area.height * (1 - down) / 2 + pull.y,
                  area.width * across, area.height * down};
        box.warped = s.seen != area;
        canvas.save();
        canvas.move(pull);
        canvas.zoom(area, across, down);
        box.paint_children(canvas);
        canvas.restore();
    }
    Claim press(Box& box, const Input& input) const {
        auto& s = box.state<State>();
        const bool was_down =
            std::exchange(s.down, input.kind == Input::press || input.kind == Input::drag);
        s.settles |= was_down && !s.down;
        const double far = reach ? reach : 0.21875 * std::min(box.size.width, box.size.height);
        const Point inside{std::clamp(input.at.x, 0.0, box.size.width),
                           std::clamp(input.at.y, 0.0, box.size.height)};
        const Point pull = from_edge ? input.at - inside : input.moved;
        s.pull = s.down ? Point{rubber_band(pull.x, far), rubber_band(pull.y, far)} : Point();
        box.repaint();
        return s.down ? Claim::maybe : Claim::no;
    }
};

}  // namespace torvale
