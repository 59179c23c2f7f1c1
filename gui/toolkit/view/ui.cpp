#include "toolkit/view/ui.h"

#include <algorithm>
#include <stdexcept>

namespace torvale {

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
    while (!timers_.empty() && timers_.begin()->first <= time) {
        now = timers_.begin()->first;
        timers_.extract(timers_.begin()).mapped()();
    }
    now = time, stirred_ = false;
    stale_ = true;
    for (int pass = 0; pass < 3 && std::exchange(stale_, false); ++pass)
        root_->refresh(), root_->layout(size_);  // which may offer what builds have asked for
    removed_.clear();
    Rect damage, all{0, 0, size_.width, size_.height};
    root_->collect({0, 0}, all, damage);
    damage = damage.joined(std::exchange(lost_, {})).cut(all);
    double x = std::floor(damage.x), y = std::floor(damage.y);
    return {x, y, std::ceil(damage.right()) - x, std::ceil(damage.bottom()) - y};
}

double Ui::due() const {
    return stirred_ ? now : timers_.empty() ? fill : timers_.begin()->first;
}

void Ui::after(double seconds, std::function<void()> call) {
    timers_.emplace(now + seconds, std::move(call));
    wake();
}

std::vector<Box*> Ui::seen() const {
    std::vector<Box*> found;
    auto visit = [&](this auto& self, Box& box) -> void {
        if (box.hidden || box.inert) return;
        found.push_back(&box);
        for (auto& child : box.children)
            self(*child);
    };
    visit(*root_);
    return found;
}

bool Ui::input(Input input) {
    now = std::max(now, input.time);
    stir();
    auto offer = [&](Box* box, Input::Kind kind) {
        Input own = input;
        own.kind = kind, own.at = input.at - box->origin();
        const Now asked(box, Phase::input);
        return box->view->input(*box, own);
    };
    auto boxes = seen();
    Box* to = nullptr;
    if (input.kind == Input::key) {
        keyboard_ = true;
        if (focus_) focus_->repaint();
        if (input.text == "Tab" || input.text == "Backtab") {
            std::erase_if(boxes, [](Box* box) { return !box->view->presses; });
            if (input.text == "Backtab") std::ranges::reverse(boxes);
            auto it = std::ranges::find(boxes, focus_);
            if (!boxes.empty()) focus_ = it == boxes.end() || ++it == boxes.end() ? boxes[0] : *it;
            if (focus_) focus_->repaint();
            return true;
        }
        to = std::ranges::count(boxes, focus_) ? focus_ : boxes.back();
    } else {
        for (Box* box : boxes)  // the last one is the uppermost
            if (box->view->hears && box->painted_.holds(input.at) &&
                box->area().holds(input.at - box->origin()))
                to = box;
    }
    if (input.kind == Input::key || input.kind == Input::wheel) {
        // A key may mean any list or dialog around the focus, but no other button.
        const auto meant = [&](Box* box) {
            return input.kind == Input::wheel || box == focus_ || !box->view->presses;
        };
        while (to && !(meant(to) && offer(to, input.kind) != Claim::no))
            to = to->parent;
        return to != nullptr;
    }
    if (input.kind == Input::press) {
        if (std::exchange(keyboard_, false) && focus_) focus_->repaint();
        if (to && to->view->presses) focus_ = to;
        trail_.clear(), pressed_ = input.at;
        rivals_.clear();
        for (bool button = false; to; to = to->parent)  // of buttons in each other, the inner one
            if (!to->view->presses || !std::exchange(button, true)) rivals_.push_back(to);
    }
    std::erase_if(trail_, [&](auto& point) { return point.first < now - 0.1; });
    trail_.emplace_back(now, input.at);
    double past = now - trail_[0].first;
    if (past > 0) input.speed = (input.at - trail_[0].second) * (1 / past);
    input.moved = input.at - pressed_;

    const auto can_hear = [&](Box* box) { return std::ranges::count(boxes, box) > 0; };
    if (!rivals_.empty() && std::ranges::none_of(rivals_, can_hear)) {
        while (to && !to->view->takes_over)
            to = to->parent;
        if (to) rivals_.push_back(to);
    }

    std::vector<Box*> left;
    Box* winner = nullptr;
    for (Box* box : std::exchange(rivals_, {})) {
        bool out = winner || !can_hear(box);  // or on a page that leaves
        Claim claim = offer(box, out ? Input::cancel : input.kind);
        if (out) continue;
        if (claim == Claim::maybe) left.push_back(box);
        if (claim != Claim::sure) continue;
        for (Box* other : std::exchange(left, {}))
            offer(other, Input::cancel);
        left = {winner = box};
    }
    if (input.kind != Input::release && input.kind != Input::cancel) rivals_ = left;
    return !left.empty();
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
