#pragma once

#include <memory>

#include "toolkit/view/ui.h"

namespace torvale {

// A part of the window whose picture something else carries about: a menu, or a page that grows out
// of it. As long as that lasts, its own place is empty.
class Lifted {
  public:
    Lifted(Box& box, Rect area) : box_(box.weak_from_this()), area_(area), end_(end_of(box)) {}
    Lifted(const Lifted&) = delete;
    ~Lifted() { hide(false); }

    Rect area() const { return area_; }  // in the window, when it was lifted
    Point moved() const {                // its end since then
        const auto box = box_.lock();
        return box ? end_of(*box) - end_ : Point();
    }

    const Picture& picture(const Canvas& canvas) {
        const auto box = box_.lock();
        if (picture_ || !box) return picture_;
        picture_.record({area_.width, area_.height}, canvas.scale, [&](Canvas& own) {
            own.dark = canvas.dark;
            own.move(box->origin() - box->at - Point{area_.x, area_.y});
            box->paint(own);
        });
        hide(true);
        return picture_;
    }

  private:
    static Point end_of(const Box& box) { return box.origin() + Point{box.size.width, 0}; }
    void hide(bool hidden) {
        const auto box = box_.lock();
        if (!box || box->hidden == hidden) return;
        box->hidden = hidden;
        box->ui.stir();
    }

    const std::weak_ptr<Box> box_;
    const Rect area_;
    const Point end_;
    Picture picture_;
};

}  // namespace torvale
