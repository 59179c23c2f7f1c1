#pragma once

#include <functional>
#include <string>

#include "toolkit/boxes/theme.h"

namespace torvale {

struct Press {
    static constexpr bool presses = true;
    std::string name;
    std::function<void()> on_tap;
    double swell = 1, radius = 12;
    ListEdge edge = {};
    View child = {};
    double bleed() const { return swell > 1 ? 16 : 0; }
    void paint(Box& box, Canvas& canvas) const {
        bool down = box.state<bool>();
        Rect area = box.area();
        double tint = box.animate("tint", down ? 0.06 : 0, springs::fade);
        canvas.save();
        canvas.zoom(area, box.animate("swell", down ? swell : 1, springs::press));
        box.paint_children(canvas);
        Color over = theme().text.fade(tint);
        if (tint) canvas.fill(area, over, edge.first * radius, edge.last * radius);
        double out = swell > 1 ? 4 : 0;  // what swells has room for a ring around it
        if (box.focused()) canvas.frame(area.grown(out), theme().accent, 2, radius + out);
        canvas.restore();
    }
    Claim input(Box& box, const Input& input) const {
        bool inside = box.area().holds(input.at);
        bool keyed = input.text == "Enter" || input.text == "Space";
        if (input.kind == Input::wheel || (input.kind == Input::key && !keyed)) return Claim::no;
        box.state<bool>() = input.kind == Input::press || (input.kind == Input::drag && inside);
        box.repaint();
        if (!keyed && (input.kind != Input::release || !inside)) return Claim::maybe;
        on_tap();
        return Claim::sure;
    }
};

}  // namespace torvale
