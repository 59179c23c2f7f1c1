/*
 * Lays messages over a content view as cards that drop in from the top, and turns taps and drags
 * on them into changes of the queue. Each goes through change(), which also edits the cell that
 * the layer's layout reads, so that it is laid out again. That layout advances the queue, builds
 * and places the cards, has those that are out of sight removed, and sets a timer for the next due
 * time.
 */
#include "kit/floating/banners.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "kit/color/scheme.h"
#include "kit/controls/elastic.h"
#include "kit/glass/glass.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

constexpr double kTop = 59, kRadius = 24;
const Spring kDrop{256, 27.2}, kLeave = Spring::lasting(0.17, 0);

Fill colors_of(BannerLevel level) {
    const Theme& t = theme();
    if (level == BannerLevel::success) return success_container();
    if (level == BannerLevel::warning) return warning_container();
    if (level == BannerLevel::error) return {t.calm, t.on_calm};
    return {t.pop, t.text};
}

}  // namespace

struct Banners::Card {
    Banners* banners;
    size_t key;
    std::string name;  // its text
    BannerLevel level;
    std::function<void()> on_tap;

    View child = Frame{
        .width = fill,
        .left = 18,
        .top = 12,
        .right = 18,
        .bottom = 12,
        .align = {0, 0.5},
        .child = Text{name, type::subheadline.strong(), colors_of(level).ink, 3},
    };
    struct State {
        bool dragged = false;
        Glass glass;
    };
    double bleed() const { return 12; }
    Rect looks_at(Box& box) const {
        return Box::nearest<GlassRoom>(&box)->on ? box.area().grown(64) : Rect();
    }
    Size layout(Box& box, Size offered) const {
        Box& text = *box.children[0];
        // A text that is lower than 52 with its insets is centred in a card of 52; a longer one
        // makes the card higher.
        const double height = std::max(text.layout({offered.width, fill}).height, 52.0);
        text.at.y = (height - text.size.height) / 2;
        return {offered.width, height};
    }
    void paint(Box& box, Canvas& canvas) const {
        const Color color = colors_of(level).color;
        if (above<GlassRoom>().on) {
            const std::optional<uint32_t> tint = canvas.dark ? color.dark : color.light;
            box.state<State>().glass.paint(
                box, canvas, {box.area(), kRadius},
                GlassStyle::banner(canvas.dark, level == BannerLevel::info ? std::nullopt : tint));
        } else {
            canvas.shadow(box.area(), kRadius, 3, 8, {0, 0, 0.18, 0.5});
            canvas.fill(box.area(), color, kRadius);
        }
        box.paint_children(canvas);
    }
    Claim press(Box& box, const Input& input) const {
        bool& dragged = box.state<State>().dragged;
        if (input.kind == Input::press) return Claim::maybe;
        box.relayout();
        if (input.kind == Input::drag) {
            if (!dragged && !input.along(&Point::y)) return Claim::maybe;
            // Only the first drag along y holds the queue. From then on no message comes or leaves
            // by itself, until the end of the press lets go below.
            if (!std::exchange(dragged, true))
                banners->change([](auto& queue) { queue.hold(true); });
            const double by = input.moved.y;
            // Upwards the card follows fully, downwards less and less.
            box.put("drag", by > 0 ? rubber_band(by, 40) : by);
            return Claim::sure;
        }
        // A card 52 high is thrown when it is let go more than 55.5 above its place, half of 59 +
        // 52, or when it moves up at 700 a second or more. This is worked out first, as `dragged`
        // is cleared below.
        const bool thrown =
            dragged && (input.speed.y <= -700 || box.value("drag") < -(kTop + box.size.height) / 2);
        // Without `on_tap` a tap changes nothing, and the message stays for its time.
        const bool tapped = !dragged && input.kind == Input::release && on_tap;
        banners->change([&](auto& queue) {
            if (std::exchange(dragged, false)) queue.hold(false);
            if (thrown || tapped) queue.dismiss(key);
        });
        if (tapped) on_tap();
        return Claim::sure;
    }
};

struct Banners::Layer {
    static constexpr bool mounts = true;
    Banners* banners;
    View content;

    Size layout(Box& box, Size offered) const {
        BannerQueue& queue = banners->queue_;
        (void)*banners->changes_;
        const double now = box.ui.now, width = std::clamp(offered.width - 16, 0.0, 556.0);
        const bool stacks = offered.width > 600;
        // Comes before the cards are built, as it decides which messages are in the list.
        queue.advance(now, stacks ? 3 : 1);
        // The content comes first, so message i belongs to child i + 1 below.
        std::vector<Box::Slot> slots{{content}};
        for (const Banner& banner : queue.shown())
            slots.push_back({Card{banners, banner.id, banner.text, banner.level, banner.on_tap}});
        box.hold(std::move(slots));
        box.children[0]->layout(offered);
        std::vector<size_t> gone;
        double y = kTop;
        for (size_t i = 0; i < queue.shown().size(); ++i) {
            const Banner& banner = queue.shown()[i];
            Box& card = *box.children[i + 1];
            const double height = card.layout({width, fill}).height;
            const double drop =
                card.animate("drop", !banner.leaves, banner.leaves ? kLeave : kDrop, 0);
            const double drag = card.state<Card::State>().dragged ? card.value("drag")
                                                                  : card.animate("drag", 0, kDrop);
            card.inert = banner.leaves;
            // At a drop of 0 the card is just above the window, at 1 in its place: for y 59 and
            // height 52 it goes from -52 over 3.5 half way to 59.
            card.at = {box.ui.whole((offered.width - width) / 2),
                       y * drop - height * (1 - drop) + drag};
            // The space grows and shrinks with the drop, so the cards further down slide along.
            // Where they don't stack, y stays the same for all.
            if (stacks) y += (height + 8) * drop;
            if (banner.leaves && drop == 0) gone.push_back(banner.id);
        }
        // Removed after this layout, which still reads the queue and the cell that change()
        // alters. If another layout asks for the same id again, the second removal finds nothing.
        if (!gone.empty())
            box.ui.after(0, [banners = banners, gone] {
                banners->change([&](auto& queue) {
                    std::ranges::for_each(gone, [&](size_t id) { queue.remove(id); });
                });
            });
        // A timer is set only when the due time has changed, or each layout until then would add
        // one. Its change is empty: it just brings on a layout, which advances the queue.
        if (const double due = queue.due();
            due != std::exchange(banners->wakes_, due) && std::isfinite(due))
            box.ui.after(due - now, [banners = banners] { banners->change([](auto&) {}); });
        return offered;
    }
};

void Banners::show(std::string text, BannerLevel level, std::function<void()> on_tap,
                   std::function<bool()> holds) {
    change([&](auto& queue) {
        queue.add({std::move(text), level, std::move(on_tap), std::move(holds)});
    });
}

// The view and its timers keep a plain pointer to this object, which has to outlive them.
View Banners::over(View content) {
    return Layer{this, std::move(content)};
}

}  // namespace torvale
