#pragma once

#include <concepts>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeindex>
#include <utility>
#include <vector>

#include "toolkit/canvas/canvas.h"
#include "toolkit/view/access.h"
#include "toolkit/view/doing.h"
#include "toolkit/view/input.h"
#include "toolkit/view/motion.h"

namespace torvale {

class Box;
class Ui;

constexpr double fill = std::numeric_limits<double>::infinity();  // as wide or high as offered

// A small value that says what a place of the window shows: a struct filled by designated
// initialisers, or a lambda that returns one. What it declares decides what it can do; everything
// is optional:
//
//     View build() const                              made of other views
//     View child; std::vector<View> children          holds other views
//     Size layout(Box&, Size offered) const           places its children, says how big it is
//     void paint(Box&, Canvas&) const                 paints itself and box.paint_children()
//     Claim press(Box&, const Input&) const           hears the pointer from a press to its end
//     Claim press_key(Box&, const Input&) const       hears keys
//     Claim wheel(Box&, const Input&) const           hears the wheel over it
//     Claim write(Box&, const Input&) const           hears what is written, as it has the focus
//     bool holds(Box&, Point) const                   hears there, where it hasn't all of its area
//     void hover(Box&, std::optional<Point>) const    the pointer moves over it; none: has left
//     void reveal(Box&, Rect) const                   brings a part of what is in it into sight
//     Writing writing(Box&) const                     takes text while it has the focus
//     Rect looks_at(Box&) const                       what is painted below it and shows through
//     Access access(Box&) const                       what it is to someone who doesn't see it
//     void offer(Box&) const                          box.offer(value): all below can ask for it
//     double bleed() const                            how far it paints beyond its edges
//     static constexpr double slop                    how far beyond them it hears the pointer
//     static constexpr bool is_field                  the pointer in it means its text
//     static constexpr bool apart                     arrow keys lead neither into it nor out
//     static constexpr bool is_read_first             before what it lies on, by keys and readers
//     key, name, operator==                           who it is, what it's called, when it's equal
//
// A lambda outlives the function that makes it: capture locals by value.
class View {
  public:
    View() = default;  // nothing: left out by whoever holds it
    template <class T>
        requires(!std::same_as<T, View> && (std::is_class_v<T> || std::invocable<T>))
    View(T value) : held_(std::make_shared<const Held<T>>(std::move(value))) {}
    explicit operator bool() const { return held_ != nullptr; }

    struct Any {
        virtual ~Any() = default;
        bool same(const Any& other) const { return type == other.type && key == other.key; }
        virtual bool equals(const Any&) const = 0;
        virtual void offer(Box&) const = 0;
        virtual std::vector<View> children() const = 0;
        virtual Size layout(Box&, Size) const = 0;
        virtual void paint(Box&, Canvas&) const = 0;
        virtual Claim input(Box&, const Input&) const = 0;
        virtual bool holds(Box&, Point) const = 0;
        virtual void hover(Box&, std::optional<Point>) const = 0;
        virtual void reveal(Box&, Rect) const = 0;
        virtual Writing writing(Box&) const = 0;
        virtual Access access(Box&) const = 0;
        virtual Rect looks_at(Box&) const = 0;

        std::type_index type = typeid(void);
        size_t key = 0;
        std::string_view name;
        double bleed = 0;  // how far it paints beyond its edges
        double slop = 0;   // and hears
        bool paints = false, group = false, roams = false, mounts = false;
        bool clips = false, hears = false, presses = false, grows = false;
        bool hovers = false, writes = false, is_field = false, apart = false;
        bool takes_over = false;  // a gesture that has opened it
        bool is_read_first = false;
    };
    const Any* operator->() const { return held_.get(); }
    const Any& operator*() const { return *held_; }
    bool operator==(const View& other) const { return held_ == other.held_; }

  private:
    template <class T>
    struct Held;
    std::shared_ptr<const Any> held_;
};

struct ListEdge {  // where a row is in its Group
    bool first = true, last = true;
    bool operator==(const ListEdge&) const = default;
};

// The place of a view in the window. Views come and go; the box stays as long as one of the same
// type and key is shown there, and owns what lasts: state, motions, what it was painted as.
class Box final : public CellReader, public std::enable_shared_from_this<Box> {
  public:
    Box(Ui& ui, Box* parent) : ui(ui), parent(parent) {}
    ~Box();

    Ui& ui;
    Box* parent;
    View view;
    std::vector<std::shared_ptr<Box>> children;
    Point at;  // in the parent
    Size size;
    bool layered = false;  // painted once into a picture, then only moved
    bool hidden = false;   // keeps its state, but is neither painted nor found
    bool inert = false;    // is painted, but not found
    bool warped = false;   // what is in it was last painted elsewhere than it is
    unsigned version = 0;  // another one for each view in the window
    unsigned below = 0;    // another one when something else is painted where it looks at

    // A moving value is asked for again each frame until it rests: if layout() asked,
    // the box is laid out again, if paint() did, only painted. A new one starts at its target, or
    // where it's told to.
    double animate(std::string_view name, double target, Spring spring,
                   std::optional<double> from = {});
    Color animate(std::string_view name, Color target, Spring spring);
    double clock();  // the time, for what never rests: with another frame each time it's asked
    void shift(std::string_view name, double by);  // where it is and where it goes
    void put(std::string_view name, double value, double speed = 0);  // as a pointer drags it
    double value(std::string_view name) const;
    double speed(std::string_view name) const;

    template <class T>
    void offer(T value) {  // to itself and all below: see above()
        auto& cell = offers_[typeid(T)];
        if (cell)
            *std::static_pointer_cast<Cell<T>>(cell) = std::move(value);
        else if (cell = std::make_shared<Cell<T>>(std::move(value)); view)
            nearest<T>(parent).tell();  // who asked further up finds this one now
    }

    template <class T>
    const Cell<T>* offered() const {
        auto it = offers_.find(typeid(T));
        return it == offers_.end() ? nullptr : static_cast<const Cell<T>*>(it->second.get());
    }

    template <class T>
    static const Cell<T>& nearest(const Box* box) {
        for (; box; box = box->parent)
            if (auto* cell = box->offered<T>()) return *cell;
        static const Cell<T> none;
        return none;
    }

    // What lasts while views come and go. Kept by a name, it outlives the box.
    template <class T>
    T& state(const std::string& keep = {}) {
        if (!state_) state_ = std::make_shared<T>();
        if (!keep.empty()) state_ = kept(keep, typeid(T));
        return *static_cast<T*>(state_.get());
    }

    bool holds(const Box* box) const;   // or is it
    std::vector<Box*> as_read() const;  // its children, in the order that one reads them
    Rect area() const { return {0, 0, size.width, size.height}; }
    Point origin() const { return parent ? parent->origin() + at : at; }  // in the window
    bool focused() const;  // and reached by keyboard: draw a ring
    bool has_focus();      // or something in it; who asks is repeated when that changes
    bool hovered();        // by the pointer, or something in it; likewise
    void take_focus();

    void rebuild();
    void relayout() {
        for (Box* box = this; box; box = box->parent)
            box->stale_layout_ = true;
    }
    void repaint() { stale_paint_ = true; }
    void repaint_at(double time);  // without frames until then
    std::weak_ptr<CellReader> weak() override { return weak_from_this(); }
    void cell_changed(int phase) override;
    void renew();  // all of it and below, as if just made; but states and motions stay

    Size layout(Size offered);
    void paint(Canvas& canvas);
    void paint_children(Canvas& canvas) {
        for (auto& child : children)
            child->paint(canvas);
    }

    struct Slot {
        View view;
        ListEdge edge = {};
        size_t nth = 0;  // of its type, where views without a key come and go
    };
    static std::vector<Slot> flatten(const std::vector<View>& views);  // opens Groups
    void hold(std::vector<Slot> slots);  // keeps the boxes whose key and type are still there

  private:
    friend class Ui;
    using Flag = std::unique_ptr<Cell<bool>>;  // only for who has asked
    const Motion& motion(std::string_view name) const;
    std::shared_ptr<void> kept(const std::string& name, std::type_index type);
    std::shared_ptr<Box> summon(const View& view);
    void become(const Slot& slot);
    void build();
    void refresh();
    bool collect(Point origin, Rect clip, Rect& damage, const Rect* warp = nullptr);

    std::map<std::string, Motion, std::less<>> motions_;
    std::map<std::type_index, std::shared_ptr<void>> offers_;
    std::shared_ptr<void> state_;
    Flag has_focus_, hovered_;
    Picture picture_;
    bool dark_ = false;  // the picture
    size_t nth_ = 0;     // see Slot
    double repaints_at_ = fill;
    Size offered_;
    Rect shown_, painted_;  // in the parent; in the window
    Point painted_at_;  // in the window; what is larger than its list moves behind the same edges
    Rect looked_at_;
    bool was_hidden_ = false;
    bool stale_build_ = false, stale_layout_ = true, stale_paint_ = true;
    unsigned moving_ = 0;  // a bit for each phase in which something moves
};

// What the nearest box above offers to who builds, lays out or paints; if none does, T's defaults.
template <class T>
const T& above() {
    return *Box::nearest<T>(doing.box);
}

template <class T>
struct Offer {
    T value;
    View child;
    void offer(Box& box) const { box.offer(value); }
};

template <class T>
struct View::Held final : View::Any {
    T value;
    static constexpr bool builds = requires(const T& v) { v.build(); };
    static constexpr bool calls = requires(const T& v) { v(); };
    static constexpr bool hears_pointer =
        requires(const T& v, Box& box, const Input& input) { v.press(box, input); };
    static constexpr bool hears_keys =
        requires(const T& v, Box& box, const Input& input) { v.press_key(box, input); };
    static constexpr bool hears_wheel =
        requires(const T& v, Box& box, const Input& input) { v.wheel(box, input); };
    explicit Held(T v) : value(std::move(v)) {
        type = typeid(T);
        paints = requires(Box& box, Canvas& canvas) { value.paint(box, canvas); };
        group = requires { T::group; };
        roams = requires { T::roams; };
        mounts = requires { T::mounts; };
        clips = requires { T::clips; };
        is_field = requires { T::is_field; };
        apart = requires { T::apart; };
        is_read_first = requires { T::is_read_first; };
        takes_over = requires { T::takes_over; };
        hears = hears_pointer || hears_keys || hears_wheel;
        hovers = requires(Box& box) { value.hover(box, std::optional<Point>()); };
        writes = requires(Box& box) { value.writing(box); };
        if constexpr (requires { T::presses; }) presses = bool(value.on_tap);
        if constexpr (requires { value.key; }) key = std::hash<decltype(T::key)>()(value.key) + 1;
        if constexpr (requires { value.name; }) name = value.name;
        if constexpr (requires { value.width; }) grows = value.width == fill;
        if constexpr (requires { value.bleed(); }) bleed = value.bleed();
        if constexpr (requires { T::slop; }) slop = T::slop;
    }
    bool equals(const Any& other) const override {
        if constexpr (!std::equality_comparable<T>)
            return false;
        else
            return value == static_cast<const Held&>(other).value;
    }
    std::vector<View> children() const override {
        if constexpr (builds)
            return {value.build()};
        else if constexpr (calls)
            return {value()};
        else if constexpr (requires { value.children; })
            return value.children;
        else if constexpr (requires { value.child; })
            return {value.child};
        else
            return {};
    }
    Size layout(Box& box, Size offered) const override {
        if constexpr (requires { value.layout(box, offered); }) return value.layout(box, offered);
        Size size;  // one above the other
        for (auto& child : box.children) {
            Size own = child->layout(offered);
            size = {std::max(size.width, own.width), std::max(size.height, own.height)};
        }
        return size;
    }
    void paint(Box& box, Canvas& canvas) const override {
        if constexpr (requires { value.paint(box, canvas); })
            value.paint(box, canvas);
        else
            box.paint_children(canvas);
    }
    void offer(Box& box) const override {
        if constexpr (requires { value.offer(box); }) value.offer(box);
    }
    Claim input(Box& box, const Input& input) const override {
        switch (input.kind) {
            case Input::press:
            case Input::drag:
            case Input::release:
            case Input::cancel:
                if constexpr (hears_pointer) return value.press(box, input);
                break;
            case Input::key:
                if constexpr (hears_keys) return value.press_key(box, input);
                break;
            case Input::wheel:
                if constexpr (hears_wheel) return value.wheel(box, input);
                break;
            case Input::type:
            case Input::compose:
            case Input::select:
                if constexpr (requires { value.write(box, input); }) return value.write(box, input);
                break;
        }
        return Claim::no;
    }
    bool holds(Box& box, Point at) const override {
        if constexpr (requires { value.holds(box, at); }) return value.holds(box, at);
        return true;
    }
    void hover(Box& box, std::optional<Point> at) const override {
        if constexpr (requires { value.hover(box, at); }) value.hover(box, at);
    }
    void reveal(Box& box, Rect area) const override {
        if constexpr (requires { value.reveal(box, area); }) value.reveal(box, area);
    }
    Writing writing(Box& box) const override {
        if constexpr (requires { value.writing(box); }) return value.writing(box);
        return {};
    }
    Access access(Box& box) const override {
        if constexpr (requires { value.access(box); }) return value.access(box);
        return {};
    }
    Rect looks_at(Box& box) const override {
        if constexpr (requires { value.looks_at(box); }) return value.looks_at(box);
        return {};
    }
};

}  // namespace torvale
