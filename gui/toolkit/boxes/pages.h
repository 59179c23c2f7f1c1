#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "toolkit/boxes/theme.h"
#include "toolkit/view/ui.h"

namespace torvale {

struct PageMotion {      // offered to all that's in a page: buttons and docks can follow
    double in = 1;       // 0: not yet, or no more
    double covered = 0;  // by the page above
    double x = 0;        // where the page is
    bool rests() const { return in == 1 && covered == 0; }
    bool operator==(const PageMotion&) const = default;
};

// Offered to all that's in pages. What wants to be above them while they move tells it here instead
// of painting itself, and is asked once more when all of them are painted.
struct AbovePages {
    std::vector<Box*> boxes;
    bool paints = false;
};

// Whether something that is let go so far in, at this speed, leaves. It would go on for a while.
inline bool is_thrown_out(double in, double speed) {
    return 1 - in - 0.35 * speed >= 0.4665;
}

// The speed at which it goes on: a throw out of the window is helped along.
inline double thrown(double speed) {
    return speed * (1 + 3.25 * std::clamp((-speed - 1) / 0.5, 0.0, 1.0));
}

struct Pages {  // the last is on top; one that leaves the list lives until its motion rests
    static constexpr bool mounts = true, clips = true;
    std::function<void()> on_back = {};  // dragged off
    bool fits = false;                   // as high as the page on top, gradually
    bool fades = false;                  // pages come in their place
    std::vector<View> children;
    struct Card {
        View view;
        bool leaves = false, gone = false;
        bool started = false;  // to leave
        double in = 1;
    };
    struct State {
        std::vector<Card> cards;
        unsigned version = 0, pressed = 0;
        bool dragged = false, slides = false;  // also where pages fade
        double from = 0;
        double came = 0;  // when the latest page did
        AbovePages above;
    };
    void update(State& s) const {
        auto old = std::exchange(s.cards, {});
        for (const View& view : children)
            s.cards.push_back({view});
        auto fresh = s.cards;
        for (size_t i = 0; i < old.size(); ++i) {
            auto same = [&](Card& card) { return card.view->same(*old[i].view); };
            if (auto it = std::ranges::find_if(fresh, same); it != fresh.end())
                fresh.erase(it);
            else
                s.cards.insert(s.cards.begin() + long(std::min(i, s.cards.size())),
                               {old[i].view, true});
        }
        for (size_t i = s.cards.size(); i-- > 1;)  // of several that leave, only the upper one
            if (s.cards[i].leaves && s.cards[i - 1].leaves)
                s.cards.erase(s.cards.begin() + long(i - 1));
        s.dragged = false;
    }
    // From rest, pages start at once and then slow down.
    static void set_off(Box& page, double to, Spring spring) {
        constexpr double start = 9, frame = 1.0 / 60;  // it has stood still for one already
        const double from = page.value("in");
        const auto [in, speed] = Motion{0, from, start * (to - from), to, spring}.at(frame);
        page.put("in", in, speed);
    }
    Size layout(Box& box, Size offered) const {
        auto& s = box.state<State>();
        const Spring spring = s.slides ? springs::release : fades ? springs::fade : springs::push;
        const double slide = fades && !s.slides ? 0 : 1, below = fades ? 0 : 0.3;
        bool first = s.cards.empty(), moves = false;
        if (std::exchange(s.version, box.version) != box.version) update(s);
        box.offer(&s.above);
        for (bool again = true; std::exchange(again, false);) {
            std::vector<Box::Slot> slots;
            for (Card& card : s.cards)
                slots.push_back({card.view});
            box.hold(std::move(slots));
            bool is_covered = false;  // first for all: one may take the focus from what is covered
            for (size_t i = s.cards.size(); i-- > 0; is_covered |= !s.cards[i].leaves)
                box.children[i]->inert = is_covered || s.cards[i].leaves;
            double covered = 0;
            bool top = true;  // nothing that stays is above
            for (size_t i = s.cards.size(); i-- > 0;) {
                Card& card = s.cards[i];
                Box& page = *box.children[i];
                if (!page.offered<PageMotion>()) page.put("in", first || !i), s.came = box.ui.now;
                double now = page.value("in"), to = !card.leaves;
                const bool rests = std::abs(page.speed("in")) < 2e-2;
                if (!top && now > 0.999) to = 1;  // replaced: waits until it's covered
                if (s.dragged && top && !card.leaves) to = now;
                if (rests && now == 0 && to == 1 && s.came == box.ui.now && !box.ui.still)
                    to = 0, page.clock();  // its first frame may take long
                const bool leaves = card.leaves && !std::exchange(card.started, true);
                if (rests && !s.slides && ((now == 0 && to == 1) || (leaves && to == 0)))
                    set_off(page, to, spring);
                const double in = std::max(page.animate("in", to, spring), 0.0);
                moves |= s.dragged || (in > 0 && in != 1);
                card.gone = card.leaves && (in == 0 || covered == 1);
                page.hidden = covered == 1;
                page.at.x = box.ui.whole(offered.width * (slide * (1 - in) - below * covered));
                const double shown = std::min(in, 1.0);
                page.offer(fades ? PageMotion() : PageMotion{shown, covered, page.at.x});
                if (std::exchange(card.in, in) != in) box.repaint();  // it may fade
                if (!page.hidden) page.layout(offered);
                if (!card.gone) covered = shown;
                top &= card.leaves;
            }
            again = std::erase_if(s.cards, [](const Card& card) { return card.gone; }) > 0;
        }
        s.slides &= moves;
        double height = fits ? 0 : offered.height;
        for (size_t i = 0; fits && i < s.cards.size(); ++i)
            height = std::lerp(height, box.children[i]->size.height, std::min(s.cards[i].in, 1.0));
        return {offered.width, height};
    }
    void paint(Box& box, Canvas& canvas) const {
        auto& s = box.state<State>();
        s.above = {};
        for (size_t i = 0; i < s.cards.size(); ++i) {
            Box& page = *box.children[i];
            const PageMotion& motion = **page.offered<PageMotion>();
            const double in = s.cards[i].in;
            if (page.at.x > 0) {  // its shadow, which isn't seen before the page
                const double part = std::min(8 * in, 1.0);
                canvas.fall({page.at.x - 36, 0, 36, box.size.height}, {0, 0, 0.03 * part, 0}, true);
            }
            if (in > 1) {  // pulled past its place
                const Rect beside{box.size.width + page.at.x, 0, -page.at.x, box.size.height};
                canvas.fill(beside, theme().page);
                canvas.fill(beside, {0, 0, 0.1});
            }
            if (fades && !s.slides && in < 1)
                canvas.filtered(box.area(), {.opacity = in},
                                [&](Canvas& canvas) { page.paint(canvas); });
            else
                page.paint(canvas);
            if (motion.covered > 0 && motion.covered < 1)
                canvas.fill(box.area(), {0, 0, 0.1 * motion.covered});
        }
        s.above.paints = true;
        for (Box* one : s.above.boxes) {
            const Point around = one->origin() - one->at - box.origin();
            canvas.move(around);
            one->paint(canvas);
            canvas.move(around * -1);
        }
    }
    Claim press(Box& box, const Input& input) const {  // pulled to the right, back
        auto& s = box.state<State>();
        double width = box.size.width;
        if (input.kind == Input::press) {
            s.pressed = box.version;
            return on_back && children.size() > 1 ? Claim::maybe : Claim::no;
        }
        if (s.pressed != box.version) return Claim::no;
        Box* page = nullptr;
        for (size_t i = 0; i < s.cards.size(); ++i)
            if (!s.cards[i].leaves) page = box.children[i].get();
        box.relayout();
        if (input.kind == Input::drag) {
            if (!s.dragged && !(input.along(&Point::x) && input.moved.x > 0)) return Claim::maybe;
            if (!std::exchange(s.dragged, true)) s.from = input.moved.x, s.slides = true;
            const double pull = input.moved.x - s.from;
            const double x = pull < 0 ? rubber_band(pull, width / 2) : std::min(pull, width);
            page->put("in", 1 - x / width);
            return Claim::sure;
        }
        if (!std::exchange(s.dragged, false)) return Claim::no;
        double in = page->value("in"), speed = -input.speed.x / width;
        page->put("in", in, thrown(speed));
        if (input.kind == Input::release && is_thrown_out(in, speed)) on_back();
        return Claim::sure;
    }
    // Who has written something stops with that first: it would be lost with the page.
    Claim press_key(Box& box, const Input& input) const {
        if (input.text != "Escape" || !on_back || children.size() < 2) return Claim::no;
        const auto writing = box.ui.writing();
        const bool writes = writing && writing->can_change && !writing->text.empty();
        writes ? box.take_focus() : on_back();
        return Claim::sure;
    }
};

}  // namespace torvale
