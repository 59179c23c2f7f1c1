#include "toolkit/view/ui.h"

#include <algorithm>
#include <stdexcept>

#include "toolkit/view/focus.h"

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
    follow_pointer();
    if (stale_flags_) tell_flags();
    Rect damage, all{0, 0, size_.width, size_.height};
    root_->collect({0, 0}, all, damage);
    damage = damage.joined(std::exchange(lost_, {})).cut(all);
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

bool Ui::can_reach(const Box* box) const {
    if (!box) return false;
    for (; box; box = box->parent)
        if (box->hidden || box->inert) return false;
    return true;
}

void Ui::set_focus(Box* box) {
    if (focus_ == box) return;
    for (Box* one : {std::exchange(focus_, box), box})
        if (one) one->repaint();
    tell_flags();
    stir();
}

void Ui::move_focus(std::string_view key) {
    auto boxes = seen();
    std::erase_if(boxes, [](Box* box) { return !box->view->presses && !box->view->writes; });
    if (boxes.empty()) return;
    if (key == "Backtab") std::ranges::reverse(boxes);
    const auto it = std::ranges::find(boxes, focus_);
    Box* next = it == boxes.end() || it + 1 == boxes.end() ? boxes[0] : it[1];
    if (it != boxes.end() && key != "Tab" && key != "Backtab") {
        std::vector<Rect> areas;
        for (const Box* box : boxes)
            areas.push_back(box->area().moved(box->origin()));
        const auto found = next_that_way(key, areas[size_t(it - boxes.begin())], areas);
        next = found ? boxes[*found] : focus_;
    }
    set_focus(next);
    for (Box* box = next->parent; box; box = box->parent)
        box->view->reveal(*box, next->area().moved(next->origin() - box->origin()));
}

void Ui::tell_flags() {
    stale_flags_ = false;
    const auto visit = [&](this auto& self, Box& box) -> void {
        if (box.has_focus_) *box.has_focus_ = box.holds(focus_);
        if (box.hovered_) *box.hovered_ = std::ranges::count(hovered_, &box) > 0;
        for (auto& child : box.children)
            self(*child);
    };
    visit(*root_);
}

void Ui::hover(std::optional<Point> at) {
    pointer_ = at;
    follow_pointer();
    for (Box* box : hovered_)
        if (at && box->view->hovers) box->view->hover(*box, *at - box->origin());
}

// Also when something else has come below a pointer that is still. What is pressed keeps it.
void Ui::follow_pointer() {
    if (!rivals_.empty()) return;
    std::vector<Box*> chain;
    if (pointer_)
        for (Box* box = uppermost(*pointer_); box; box = box->parent)
            chain.push_back(box);
    if (chain == hovered_) return;
    for (Box* box : std::exchange(hovered_, chain))
        if (box->view->hovers && !std::ranges::count(chain, box)) box->view->hover(*box, {});
    tell_flags();
}

Cursor Ui::cursor() const {
    for (const Box* box : hovered_) {
        if (box->view->writes) return Cursor::text;
        if (box->view->presses) return Cursor::hand;
    }
    return Cursor::arrow;
}

std::optional<Writing> Ui::writing() const {
    if (!focus_ || !focus_->view->writes || !can_reach(focus_)) return {};
    Writing writing = focus_->view->writing(*focus_);
    writing.place = writing.place.moved(focus_->origin());
    return writing;
}

Box* Ui::uppermost(Point at) const {
    Box* found = nullptr;
    for (Box* box : seen())  // the last one is the uppermost
        if ((box->view->hears || box->view->hovers) && box->painted_.holds(at) &&
            box->area().holds(at - box->origin()))
            found = box;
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
        if (input.text == "Tab" || input.text == "Backtab") return move_focus(input.text), true;
        const bool is_pointer = input.text == "Menu" && input.at != Point();
        to = is_pointer ? uppermost(input.at) : can_reach(focus_) ? focus_ : boxes.back();
        if (is_pointer && to && to->view->writes) set_focus(to);
    } else if (input.kind == Input::type || input.kind == Input::compose) {
        return writing() && offer(focus_, input.kind) != Claim::no;
    } else {
        to = uppermost(input.at);
    }
    if (input.kind == Input::key || input.kind == Input::wheel) {
        // A key may mean any list or dialog around the focus, but no other button.
        const auto meant = [&](Box* box) {
            return input.kind == Input::wheel || box == focus_ || !box->view->presses;
        };
        while (to && !(meant(to) && offer(to, input.kind) != Claim::no))
            to = to->parent;
        const bool is_arrow = input.text == "Up" || input.text == "Down" || input.text == "Left" ||
                              input.text == "Right";
        if (!to && input.kind == Input::key && is_arrow) return move_focus(input.text), true;
        return to != nullptr;
    }
    if (input.kind == Input::press) {
        if (std::exchange(keyboard_, false) && focus_) focus_->repaint();
        if (to && (to->view->presses || to->view->writes))
            set_focus(to);
        else if (writing())
            set_focus(nullptr);
        const Point way = input.at - pressed_;
        const bool again = now - pressed_at_ < 0.4 && std::hypot(way.x, way.y) < 5;
        taps_ = again ? taps_ + 1 : 1;
        trail_.clear(), pressed_ = input.at, pressed_at_ = now;
        rivals_.clear();
        for (bool button = false; to; to = to->parent)  // of buttons in each other, the inner one
            if (!to->view->presses || !std::exchange(button, true)) rivals_.push_back(to);
    }
    std::erase_if(trail_, [&](auto& point) { return point.first < now - 0.1; });
    trail_.emplace_back(now, input.at);
    double past = now - trail_[0].first;
    if (past > 0) input.speed = (input.at - trail_[0].second) * (1 / past);
    input.moved = input.at - pressed_, input.taps = taps_;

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

void Ui::act(Box& box) {
    if (box.view->writes) return set_focus(&box);
    const Now asked(&box, Phase::input);
    box.view->input(box, {.kind = Input::key, .text = "Enter"});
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
