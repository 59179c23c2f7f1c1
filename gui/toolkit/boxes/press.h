#pragma once

#include <functional>
#include <string>

#include "toolkit/boxes/theme.h"
#include "toolkit/view/ui.h"

namespace torvale {

// How a surface shows that it's pressed: it fades as a whole, or gets darker below what is on it.
enum class PressLook { none, fade, ink };

struct Touch {  // offered to what is on a surface
    bool down = false;
    bool operator==(const Touch&) const = default;
};

struct InList {  // offered to what a press may also want to move
    bool yes = false, scrolls = false;
    bool operator==(const InList&) const = default;
};

// A surface that can be pressed, by pointer and by key. Without `on_tap` it's only a surface.
struct Press {
    static constexpr bool presses = true;
    std::string name;
    std::function<void()> on_tap = {};
    bool at_once = false;  // acts when it's pressed; in a list, when it's held for a moment
    Role role = Role::button;
    bool checked = false;
    PressLook look = PressLook::ink;
    Color color = {0, 0, 0}, line = {0, 0, 0};  // of the surface, and around it
    double radius = 12;
    ListEdge edge = {};         // only the ends of a group have round corners
    bool ring_outside = false;  // the ring of the focus, where it would not show on the surface
    View child = {};

    struct State {
        bool down = false, acted = false;
        bool shows = false;  // that it's down: in a list a little later, for that may want to move
    };
    double bleed() const { return ring_outside ? 4 : edge.first ? 0 : 1; }  // with the line above
    bool holds(Box& box, Point at) const {
        return box.area().holds(at, edge.first * radius, edge.last * radius);
    }
    Access access(Box&) const {  // without a name, it may be just a surface
        return {on_tap || !name.empty() ? role : Role::none, name, {}, bool(on_tap), checked};
    }
    void paint(Box& box, Canvas& canvas) const {
        const double down = box.animate("down", box.state<State>().shows, springs::fade);
        const auto paint_surface = [&](Canvas& canvas) {
            const Rect area = canvas.on_pixels(box.area());
            const auto cover = [&](Color color) {
                if (color.alpha) canvas.fill(area, color, edge.first * radius, edge.last * radius);
            };
            cover(box.animate("color", color, springs::fade));
            if (on_tap && look != PressLook::none && box.hovered()) cover(theme().text.fade(0.04));
            if (look == PressLook::ink) cover(theme().text.fade(0.1 * down));
            if (line.alpha) canvas.frame(area, line, 1, radius);
            box.paint_children(canvas);
        };
        const Filter faded =
            canvas.dark ? Filter{.white = 0.2 * down} : Filter{.opacity = 1 - 0.25 * down};
        if (look == PressLook::fade && down > 0)
            canvas.filtered(box.area(), faded, paint_surface);
        else
            paint_surface(canvas);
        const double out = ring_outside ? 3 : 0;
        if (box.focused())
            canvas.frame(box.area().grown(out), theme().primary, 2, edge.first * (radius + out),
                         edge.last * (radius + out));
    }
    Claim press_key(Box& box, const Input& input) const {
        if (!on_tap || !input.is_tap_key()) return Claim::no;
        box.put("down", 1);
        show(box, false, false);
        on_tap();
        return Claim::sure;
    }
    Claim press(Box& box, const Input& input) const {
        auto& s = box.state<State>();
        if (!on_tap && !s.down) return Claim::no;  // disabled meanwhile, it can still be let go
        const bool inside = holds(box, input.at);
        const bool down = input.kind == Input::press || (input.kind == Input::drag && inside);
        const bool waits = look == PressLook::fade && Box::nearest<InList>(&box)->scrolls;
        if (!waits && (input.finger ? input.kind == Input::release && inside : down))
            box.put("down", 1);  // at once; it goes away slowly
        if (waits && input.kind == Input::press)
            box.ui.after(0.15, [self = box.weak_from_this()] {
                const auto box = self.lock();
                if (box && box->state<State>().down) box->put("down", 1), show(*box, true, true);
            });
        show(box, down, down && (!waits || s.shows));
        if (input.kind == Input::press) s.acted = false;
        if (at_once && input.kind == Input::press) hold(box);
        if (!on_tap || s.acted || input.kind != Input::release || !inside) return Claim::maybe;
        on_tap();
        return Claim::sure;
    }

  private:
    static void show(Box& box, bool down, bool shows) {
        box.state<State>().down = down, box.state<State>().shows = shows;
        box.offer(Touch{down});
        box.repaint();
    }
    void hold(Box& box) const {
        const auto act = [self = box.weak_from_this(), tap = on_tap] {
            const auto box = self.lock();
            if (!box || !box->state<State>().down) return;
            box->state<State>().acted = true;
            const Now held(box.get(), Phase::input);
            tap();
        };
        if (Box::nearest<InList>(&box)->yes)
            box.ui.after(0.1, act);
        else
            act();
    }
};

}  // namespace torvale
