/*
 * Opens a page out of the control that was pressed and takes it back there on Escape or when it's
 * pulled away. The layout moves "in" from 0 to 1, or back once `self.leaves` is set, and keeps it
 * in the state; paint() turns it into a shape with shape() and blends the page with the picture of
 * the control. press() sets the pull that the layout follows, and throw_back() hands size, place
 * and speed of a pulled page over to springs of their own. When a leaving page has arrived,
 * paint() drops the float.
 */
#include "kit/floating/container.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "kit/controls/elastic.h"
#include "kit/floating/lifted.h"
#include "kit/layers/floats.h"

namespace torvale {
namespace {

const Spring kOpen = Spring::lasting(0.34, 0), kClose = Spring::lasting(0.34, 0.08),
             kPull = Spring::lasting(0.08, 0.15), kReturn = Spring::lasting(0.25, 0),
             kMorph = Spring::lasting(0.4, 0), kChaseSize = Spring::lasting(0.42, 0.2),
             kChasePlace = Spring::lasting(0.45, 0.18);
constexpr double kStart = 5.46;  // so fast it begins to open

Rect between(Rect from, Rect to, double part) {
    return {std::lerp(from.x, to.x, part), std::lerp(from.y, to.y, part),
            std::lerp(from.width, to.width, part), std::lerp(from.height, to.height, part)};
}

struct Shape {  // of the page on its way
    Rect area;
    double radius, blur, down;  // of its shadow

    // The whole page is zoomed out of the control, or its edges go back to those of the control.
    static Shape opening(Rect control, double radius, Rect page, double part) {
        // `first` is the zoom at which the page is as wide as the control. From a control of 100 x
        // 50 to a page of 400 x 800 it is 0.25, and half way the zoom is 0.625: the width is 250,
        // the height 500 * 0.625 = 312.5. What is divided by `first` here is multiplied by the
        // zoom again, so it starts at the control's own measure.
        const double first = control.width / page.width, size = std::lerp(first, 1, part);
        const Point middle = control.center() + (page.center() - control.center()) * part;
        const double height = std::lerp(control.height / first, page.height, part) * size;
        return {around(middle, page.width * size, height),
                std::lerp(radius / first, 0, part) * size, std::lerp(3 / first, 40, part) * size,
                std::lerp(-3 / first, 10, part) * size};
    }
    static Shape closing(Rect control, double radius, Rect page, double part) {
        // The clamp keeps the radius from going below 0 or over the control's when a spring
        // overshoots.
        return {between(control, page, part), radius * std::clamp(1 - part, 0.0, 1.0),
                std::lerp(3, 40, part), std::lerp(-3, 10, part)};
    }
    // Adds the given part of the way between two shapes to this one; all of it at 1, nothing at 0.
    Shape moved(const Shape& from, const Shape& to, double part) const {
        const auto by = [part](double from, double to) { return (to - from) * part; };
        return {{area.x + by(from.area.x, to.area.x), area.y + by(from.area.y, to.area.y),
                 area.width + by(from.area.width, to.area.width),
                 area.height + by(from.area.height, to.area.height)},
                radius + by(from.radius, to.radius),
                blur + by(from.blur, to.blur),
                down + by(from.down, to.down)};
    }
};

struct Container {
    static constexpr bool clips = true;
    // Shared, so that each Container built for this page uses the same picture and place.
    std::shared_ptr<Lifted> control;
    double radius;
    Floating self = above<Floating>();
    View child;

    struct State {
        bool begun = false, dragged = false, thrown = false, left = false;
        double Point::* axis = &Point::x;
        Point start, taken, pull;  // where it was pressed, from where it follows, how far
        double in = 0, cut = 0;    // how far it's open, and was when it was called back
    };

    Access access(Box&) const { return {Role::group}; }

    Size layout(Box& box, Size offered) const {
        auto& s = box.state<State>();
        if (!std::exchange(s.begun, true)) box.put("in", 0, kStart);
        const Spring back = s.thrown ? kMorph : kClose;
        const double in = s.in = box.animate("in", !self.leaves, self.leaves ? back : kOpen);
        // Noted once, in the first layout after it was called back. For a page that was fully open
        // `cut` stays 0, which shape() takes as nothing to make up for.
        if (self.leaves && !std::exchange(s.left, true) && in < 1) s.cut = in;
        const Spring pull = s.dragged ? kPull : kReturn;
        box.animate("x", s.pull.x, pull), box.animate("y", s.pull.y, pull);
        const bool rests = in == 1 && !is_pulled(box);
        const Floating& now = above<Floating>();  // at first, `self` isn't known yet
        // 1 is told only when the page is fully open and not pulled. On the way it's at most
        // 0.9999, even if the spring overshoots.
        now.floats->step_back(now.key, rests ? 1 : std::clamp(in, 0.0, 0.9999));
        if (!rests) box.repaint();
        box.children[0]->layered = !rests;
        box.children[0]->layout(offered);
        return offered;
    }

    static Point pulled(const Box& box) { return {box.value("x"), box.value("y")}; }
    static bool is_pulled(const Box& box) {
        const Point by = pulled(box);
        return std::hypot(by.x, by.y) > 0.05;
    }

    // The control's own place, on the page that steps back.
    Rect place(const Box& box, double in) const {
        // On a page 400 wide this goes from 1 to about 0.913. Below a width of about 173 the step
        // back is limited to 0.2.
        const double size = 1 - std::min(34.667 / box.size.width, 0.2) * in;
        const Point middle = box.area().center();
        const Rect at = control->area().moved(box.origin() * -1);
        return around(middle + (at.center() - middle) * size, at.width * size, at.height * size);
    }

    struct Pull {  // what a pull does to the page: it shrinks towards the pointer
        double size;
        Point middle;
    };
    static Pull pull_of(Box& box) {
        const auto& s = box.state<State>();
        const Point by = pulled(box), middle = box.area().center();
        const double length = s.axis == &Point::x ? box.size.width : box.size.height;
        // At a width of 400, a pull of 120 to the right gives 1 - 0.4 * 120 / 240 = 0.8. The full
        // 240 gives 0.6.
        const double size = 1 - 0.4 * (by.*s.axis) / (0.6 * length);
        // The last term makes up for the shrinking, so the point that was pressed is always at
        // `start` + `by`, under the pointer but for what is held back.
        return {size, middle + by + (s.start - middle) * (1 - size)};
    }

    Shape shape(Box& box, double in) const {
        const auto& s = box.state<State>();
        const Rect page = box.area(), to = place(box, std::clamp(in, 0.0, 1.0));
        const double first = to.width / page.width;
        // Comes before the pull, which is still springing back to 0 after a throw and must not
        // take over the shape.
        if (s.thrown) {
            const double size = box.animate("size", first, kChaseSize);
            const Point middle{box.animate("middle-x", to.center().x, kChasePlace),
                               box.animate("middle-y", to.center().y, kChasePlace)};
            const Shape whole = Shape::opening(to, radius, page, in);
            // Sets the width to `size` times that of the page, whatever `in` is, while the
            // proportions still go from page to control with `in`.
            const double zoom = size / std::lerp(first, 1, in);
            return {around(middle, whole.area.width * zoom, whole.area.height * zoom),
                    whole.radius * zoom, whole.blur * zoom, whole.down * zoom};
        }
        if (is_pulled(box)) {
            const auto [size, middle] = pull_of(box);
            return {around(middle, page.width * size, page.height * size), 0, 40 * size, 10 * size};
        }
        if (!self.leaves) return Shape::opening(to, radius, page, in);
        const Shape back = Shape::closing(to, radius, page, in);
        if (!s.cut) return back;
        // Called back half way, it goes on from the shape that it had.
        const Rect was = place(box, s.cut);
        // At `in` == `cut` the difference turns the closing shape into the opening one, so nothing
        // jumps. With the numbers above, called back at 0.5, the height is 425 - 112.5 = 312.5.
        // The difference is gone at 0.
        return back.moved(Shape::closing(was, radius, page, s.cut),
                          Shape::opening(was, radius, page, s.cut), in / s.cut);
    }

    void paint(Box& box, Canvas& canvas) const {
        const double in = box.state<State>().in, shown = std::clamp(in, 0.0, 1.0);
        if (self.leaves && shown == 0 && has_landed(box)) end();
        // At rest the page is painted directly, without shadow, clip or zoom.
        if (!self.leaves && in >= 1 && !is_pulled(box)) return box.paint_children(canvas);
        const auto [area, round, blur, down] = shape(box, in);
        // Each picture is opaque for 0.65 of the way or more, so they overlap: half way both are
        // at about 0.77, and little of the ground shows through.
        const auto part = [](double part) { return std::clamp(part / 0.65, 0.0, 1.0); };
        canvas.shadow(area, round, down, 2 * blur, {0, 0, 0.4 * shown, 0});
        canvas.save();
        canvas.clip(Path::box(area, round));
        canvas.fill(area, theme().page);
        const Picture& closed = control->picture(canvas);
        const Rect own = control->area();
        const auto paint_closed = [&] {
            // Keeps the proportions of the control. What is too high for the area is cut by the
            // clip, as with the page below.
            const double height = own.height * area.width / own.width;
            canvas.stretched(closed, {area.x, area.y, area.width, height}, part(1 - shown));
        };
        // The one that is fading in lies on top: the page while it opens, the control while it
        // closes.
        if (!self.leaves) paint_closed();
        canvas.filtered(area, {.opacity = part(shown)}, [&](Canvas& canvas) {
            canvas.move({area.x, area.y});
            canvas.zoom({}, area.width / box.size.width);
            box.paint_children(canvas);
        });
        if (self.leaves) paint_closed();
        canvas.restore();
    }

    bool has_landed(Box& box) const {  // thrown, it swings a little longer
        // Only a throw sets the values that are compared below.
        if (!box.state<State>().thrown) return true;
        const Rect to = place(box, 0);
        const Point off = Point{box.value("middle-x"), box.value("middle-y")} - to.center();
        return std::hypot(off.x, off.y) < 0.5 && std::abs(box.speed("middle-y")) < 10 &&
               std::abs(box.value("size") - to.width / box.size.width) < 2e-3;
    }
    void end() const {
        // The page behind has to be back in full before this one is dropped.
        self.floats->step_back(self.key, 0);
        self.floats->drop(self.key);
    }

    // Takes the wheel wherever it's turned over the page.
    Claim wheel(Box&, const Input&) const { return Claim::sure; }
    Claim press_key(Box&, const Input& input) const {
        if (input.text != "Escape") return Claim::no;
        self.close();
        return Claim::sure;
    }
    Claim press(Box& box, const Input& input) const {
        auto& s = box.state<State>();
        if (input.kind == Input::press) return s.start = input.at, Claim::maybe;
        box.relayout();
        if (input.kind == Input::drag) {
            if (!s.dragged && !takes(s, input.moved)) return Claim::maybe;
            // What was moved until the pull was clear is left out, so the page starts from its
            // place without a jump.
            if (!std::exchange(s.dragged, true)) s.taken = input.moved;
            s.pull = held_back(box, input.moved - s.taken);
            return Claim::sure;
        }
        if (!std::exchange(s.dragged, false)) return Claim::sure;
        // Where it would be a tenth of a second later counts: 90 along the axis at 600 a second
        // make 150, enough to leave. A press that ends otherwise lets the page spring back.
        const bool leaves = input.kind == Input::release &&
                            (input.moved - s.taken + input.speed * 0.1).*s.axis >= 150;
        if (leaves) throw_back(box);
        s.pull = {};
        return Claim::sure;
    }

    // Only to the right or down, and clearly so.
    static bool takes(State& s, Point moved) {
        // Moved by (12, 4) it goes right, as 4 <= 4.8. By (12, 6) it's too slanted for either way,
        // and the next drag is asked again. Any move upwards is refused.
        if (std::hypot(moved.x, moved.y) <= 10 || moved.y < 0) return false;
        const bool right = moved.x > 0 && moved.y <= 0.4 * moved.x;
        s.axis = right ? &Point::x : &Point::y;
        return right || std::abs(moved.x) <= 0.4 * moved.y;
    }
    // Follows freely that way, as far as it can shrink; elsewhere less and less.
    static Point held_back(Box& box, Point by) {
        const auto& s = box.state<State>();
        const auto across = s.axis == &Point::x ? &Point::y : &Point::x;
        const double width = box.size.width;
        const double far = 0.6 * (s.axis == &Point::x ? width : box.size.height);
        // A pull of 300 to the right at a width of 400 follows freely for 240; the other 60 go
        // through the rubber band.
        const double free = std::clamp(by.*s.axis, 0.0, far);
        Point held;
        held.*s.axis = free + rubber_band(by.*s.axis - free, width);
        held.*across = rubber_band(by.*across, width);
        return held;
    }
    void throw_back(Box& box) const {
        auto& s = box.state<State>();
        const auto [size, middle] = pull_of(box);
        const Point speed{box.speed("x"), box.speed("y")};
        const double length = s.axis == &Point::x ? box.size.width : box.size.height;
        // How fast `size` changes, by the same formula as in pull_of(): 600 a second at a width of
        // 400 give -1.
        const double shrinks = -0.4 * (speed.*s.axis) / (0.6 * length);
        // The speed of the middle in pull_of(): as the page shrinks, its middle moves towards the
        // pressed point too.
        const Point drifts = speed - (s.start - box.area().center()) * shrinks;
        // Has to be in place before `thrown` is set, as shape() then goes on from these values and
        // speeds.
        box.put("size", size, shrinks);
        box.put("middle-x", middle.x, drifts.x), box.put("middle-y", middle.y, drifts.y);
        s.thrown = true;
        self.close();
    }
};

}  // namespace

void open_container(View page, double radius) {
    // To be called while the control's box is the current one, as when it handles a tap.
    Box& box = *doing.box;
    const auto control = std::make_shared<Lifted>(box, box.area().moved(box.origin()));
    above<Floating>().floats->show(
        [=] { return Container{.control = control, .radius = radius, .child = page}; });
}

}  // namespace torvale
