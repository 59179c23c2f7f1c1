/*
 * Runs the frames of a window and lets screen readers and tests find and use its boxes. `frame`
 * goes from timers through builds and layout to focus and pointer, and only then collects the
 * damage, so painting comes after it. Changes between frames leave marks and `stir`, and `due`
 * tells when the next frame is wanted.
 */
#include "toolkit/view/ui.h"

#include <algorithm>
#include <stdexcept>

namespace torvale {

// `root_` is the last member, so it goes first: boxes still reach into this Ui while they are
// destroyed.
Ui::Ui(View root) : root_(std::make_shared<Box>(*this, nullptr)) {
    root_->become({root});
}

void Ui::resize(Size size, double to) {
    size_ = size, scale = to;
    root_->relayout();
    repaint();
}

void Ui::repaint() {
    auto drop = [](this auto& self, Box& box) -> void {
        box.picture_.drop();
        for (auto& child : box.children)
            self(*child);
    };
    drop(*root_);
    lost_ = {0, 0, size_.width, size_.height};
    stir();
}

Rect Ui::frame(double time) {
    // Each timer sees its own time as `now`, and is taken out before its call, which may add
    // others; those already due run in this same loop.
    while (!timers_.empty() && timers_.begin()->first <= time) {
        now = timers_.begin()->first;
        timers_.extract(timers_.begin()).mapped()();
    }
    now = time, stirred_ = false;
    stale_ = true;
    for (int pass = 0; pass < 3 && std::exchange(stale_, false); ++pass)
        root_->refresh(), root_->layout(size_);  // which may offer what builds have asked for
    // Must come after the passes, which may still summon these boxes, and before `lost_` is read,
    // to which their destructors add.
    removed_.clear();
    return_focus();
    if (std::exchange(seeks_wrong_, false)) lead_to_wrong_field();
    follow_pointer();
    if (stale_flags_) tell_flags();
    Rect damage, all{0, 0, size_.width, size_.height};
    root_->collect({0, 0}, all, damage);
    damage = damage.joined(std::exchange(lost_, {})).cut(all);
    // Rounds outward: at scale 2, a left edge of 10.3 becomes 10 and a right edge of 20.1 becomes
    // 20.5.
    const double x = std::floor(damage.x * scale), y = std::floor(damage.y * scale);
    const double right = std::ceil(damage.right() * scale);
    const double bottom = std::ceil(damage.bottom() * scale);
    return {x / scale, y / scale, (right - x) / scale, (bottom - y) / scale};
}

double Ui::due() const {
    return stirred_ ? now : timers_.empty() ? fill : timers_.begin()->first;
}

void Ui::after(double seconds, std::function<void()> call) {
    timers_.emplace(now + seconds, std::move(call));
    wake();
}

std::vector<Box*> Ui::seen(bool as_read) const {
    std::vector<Box*> found;
    auto visit = [&](this auto& self, Box& box) -> void {
        if (box.hidden || box.inert) return;
        found.push_back(&box);
        if (as_read)
            for (Box* child : box.as_read())
                self(*child);
        else
            for (auto& child : box.children)
                self(*child);
    };
    visit(*root_);
    return found;
}

void Ui::act(Box& box) {
    if (box.view->writes) return set_focus(&box);
    const Now asked(&box, Phase::input);
    box.view->input(box, {.kind = Input::key, .text = "Enter"});
    stir();
}

void Ui::select(Box& box, size_t anchor, size_t caret) {
    const Now asked(&box, Phase::input);
    box.view->input(box, {.kind = Input::select, .anchor = anchor, .caret = caret});
    stir();
}

Box& Ui::find(std::string_view name) const {
    for (Box* box : seen())
        if (box->view->name == name) return *box;
    throw std::runtime_error("nothing is called " + std::string(name));
}

void Ui::tap(std::string_view name) {
    Box& box = find(name);
    Point at = box.origin() + Point{box.size.width / 2, box.size.height / 2};
    input({Input::press, at}), input({Input::release, at});
}

}  // namespace torvale
