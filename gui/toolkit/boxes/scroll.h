/*
 * Lays out a list of any length by holding boxes only for the rows in sight and guessing the
 * height of a row until it has been measured. Input moves `target` and asks for a new layout;
 * layout lets the animated "offset" follow it, picks the rows that this brings into sight and
 * places them. `press` relies on what the last layout left behind: `limit`, `thumb_room` and the
 * thumb as the last child. A handler may leave `target` out of range, since layout clamps it.
 */
#pragma once

#include <algorithm>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "toolkit/boxes/press.h"
#include "toolkit/boxes/scroll_thumb.h"
#include "toolkit/view/ui.h"

namespace torvale {

struct Scroll {  // any number of rows: only those in sight have boxes
    static constexpr bool mounts = true, clips = true;
    double top = 0, side = 20, bottom = 0, widest = 520;
    double estimate = 62;   // the height of a row not seen yet
    std::string keep = {};  // a name by which its place is known when it's made anew
    bool shrinks = false;   // to its rows, where there is more room
    double start = 0;       // how far down it is at first
    double bar = top;       // what lies over its upper end: the thumb stays below
    std::vector<View> children;
    struct Line {
        Box::Slot slot;
        size_t key;
        double height, top = 0;
    };
    struct State {
        std::vector<Line> lines;
        // Outlives `lines`, so a row that was measured once keeps its height while it's out of
        // sight and when the rows are listed anew.
        std::unordered_map<size_t, double> heights;
        size_t anchor = 0;  // the first row in sight stays in place, whatever comes above
        // `moved` has two uses: while the thumb is held, it's the offset at which that was taken;
        // otherwise it's how far the pointer had moved at the last drag.
        double anchor_top = 0, target = 0, limit = 0, moved = 0;
        unsigned version = 0;
        bool dragged = false, glides = false;
        // A negative `offset` means that there was no layout yet, which is when `start` applies.
        double offset = -1, seen_until = 0;  // the thumb
        bool thumb_held = false;
        double thumb_room = 0;  // it moves so far while the list moves through `limit`
    };
    Size layout(Box& box, Size offered) const {
        auto& s = box.state<State>(keep);
        if (s.offset < 0) s.offset = s.target = start;
        box.offer(InList{true, s.limit > 0});
        if (std::exchange(s.version, box.version) != box.version) {
            s.lines.clear();
            std::unordered_map<std::type_index, size_t> count;
            for (Box::Slot& slot : Box::flatten(children)) {
                if (!slot.view->key) slot.nth = ++count[slot.view->type];
                // A row without a key gets one from its index, counted down from the largest
                // number, to stay apart from small keys given by hand.
                size_t key = slot.view->key ? slot.view->key : ~s.lines.size();
                s.lines.push_back({slot, key, s.heights.try_emplace(key, estimate).first->second});
            }
        }
        double inset = std::max(side, (offered.width - widest) / 2), all_rows = 0;
        // Measuring a row can change which rows are in sight, so this repeats until each height is
        // as expected. The condition clears `again`, and the `continue` below still comes through
        // it.
        for (bool again = true; std::exchange(again, false);) {
            double y = top, moved = 0;
            for (Line& line : s.lines) {
                // Say a new row of 50 pushes the anchor from 300 to 350: offset and target both
                // move by 50, and the anchor stays where it was on the screen. At a target of 0
                // nothing is moved, so new first rows come into sight.
                if (line.key == s.anchor && s.target > 0) moved = y - s.anchor_top;
                line.top = y, y += line.height;
            }
            all_rows = y + bottom;
            box.shift("offset", moved);
            s.limit = std::max(y + bottom - offered.height, 0.0);
            s.target = std::clamp(s.target + moved, 0.0, s.limit);
            Spring spring = s.glides ? springs::glide : springs::scroll;
            double offset = std::clamp(box.animate("offset", s.target, spring), 0.0, s.limit);
            std::vector<Line*> seen;
            std::vector<Box::Slot> slots;
            for (Line& line : s.lines)
                if (line.top + line.height > offset && line.top < offset + offered.height)
                    seen.push_back(&line), slots.push_back(line.slot);
            if (!seen.empty()) s.anchor = seen[0]->key, s.anchor_top = seen[0]->top;
            if (std::exchange(s.offset, offset) != offset) s.seen_until = box.ui.now + 1.2;
            const double track = offered.height - bar - 4, all = offered.height + s.limit;
            // With a height of 600, no bar and a limit of 1800, the track is 596, the thumb 596 *
            // 600 / 2400 = 149, and its room 447.
            const double thumb = std::max(track * offered.height / all, ScrollThumb::least);
            s.thumb_room = std::max(track - thumb, 1.0);
            // The thumb goes after the rows: `children[i]` has to match `seen[i]`, and `press`
            // takes the last child for the thumb.
            if (s.limit) slots.push_back({ScrollThumb{thumb, s.seen_until, s.thumb_held}});
            box.hold(std::move(slots));
            for (size_t i = 0; i < seen.size(); ++i) {
                Box& row = *box.children[i];
                row.layered = s.lines.size() > 30;
                double height = row.layout({offered.width - 2 * inset, fill}).height;
                if (row.layered) height = box.ui.whole(height);  // pictures cover whole pixels
                again |= std::exchange(seen[i]->height, height) != height;  // not as estimated
                s.heights[seen[i]->key] = height;
                row.at = {inset, seen[i]->top - box.ui.whole(offset)};
            }
            if (!s.limit) continue;
            Box& thumb_box = *box.children.back();
            thumb_box.layout({});
            thumb_box.at = {offered.width - ScrollThumb::width,
                            bar + s.thumb_room * offset / s.limit};
        }
        return {offered.width,
                shrinks ? std::min(all_rows, std::max(offered.height, 0.0)) : offered.height};
    }
    // With room for the next row, so that keys reach that as well, or for the label of a field.
    void reveal(Box& box, Rect area) const {
        auto& s = box.state<State>(keep);
        const double room = std::min(80.0, box.size.height / 4);
        const double moves = s.target - s.offset;  // it's on its way there
        // Both distances are taken from where the area will be once the motion under way has
        // ended; otherwise a second call during it would scroll too far.
        const double above = area.y - moves - (bar + room);
        const double below = area.bottom() - moves - (box.size.height - std::max(bottom, room));
        // Never goes further down than the upper edge of the area allows, so of a tall one the
        // beginning is seen. In a box 400 high with a room of 80, an area from 350 to 390 gives
        // 270 and 70, and the list moves by 70.
        const double by = above < 0 ? above : std::clamp(below, 0.0, above);
        if (!by) return;
        s.target = std::clamp(s.target + by, 0.0, s.limit), s.glides = false;
        box.relayout();
    }
    Claim wheel(Box& box, const Input& input) const { return scroll(box, input.by); }
    Claim press_key(Box& box, const Input& input) const {
        // Other keys give 0 pages, which leaves the target in place, so `scroll` doesn't claim
        // them.
        const double pages = input.text == "PageDown" ? 0.8 : input.text == "PageUp" ? -0.8 : 0;
        return scroll(box, pages * box.size.height);
    }
    Claim press(Box& box, const Input& input) const {
        auto& s = box.state<State>(keep);
        // Without a limit there's no thumb among the children, and the last one would be a row.
        if (!s.limit) return Claim::no;
        double offset = std::clamp(box.value("offset"), 0.0, s.limit);
        const Box& thumb = *box.children.back();
        const bool can_take = !input.finger || box.ui.now < s.seen_until;  // a finger: what it sees
        s.thumb_held |=
            input.kind == Input::press && can_take && thumb.area().moved(thumb.at).holds(input.at);
        // Where rows reach the edge, with a `side` of 0, the strip counts as track only while the
        // thumb shows; otherwise the press is left to the row.
        const bool on_track = !input.finger && input.at.x >= box.size.width - ScrollThumb::width &&
                              (side > 0 || box.ui.now < s.seen_until);
        if (input.kind == Input::press && on_track && !s.thumb_held) {
            s.target += input.at.y < thumb.at.y ? -0.8 * box.size.height : 0.8 * box.size.height;
            s.moved = 0, s.glides = s.dragged = false, box.relayout();
            return Claim::sure;
        }
        if (s.thumb_held) {
            if (input.kind == Input::press) s.moved = offset;
            // `input.moved` counts from the press, so the place is worked out from where the thumb
            // was taken. With a limit of 1800 and a room of 450, 10 pixels of the pointer are 40
            // of the list.
            const double place = s.moved + input.moved.y * s.limit / s.thumb_room;
            box.put("offset", s.target = std::clamp(place, 0.0, s.limit));
            s.thumb_held = input.kind == Input::press || input.kind == Input::drag;
            box.relayout();
            return Claim::sure;
        }
        if (input.kind == Input::press) {  // stops a list that glides, and nothing else
            // Being `dragged` at once makes this press return `Claim::sure`. Within 10 pixels of
            // its target the list counts as at rest, and the press remains a `maybe`.
            s.dragged = s.glides && std::abs(offset - s.target) > 10;
            s.moved = 0, s.glides = false;
            if (s.dragged) box.put("offset", s.target = offset);
        } else if (input.kind == Input::drag) {
            if (!s.dragged && !input.along(&Point::y)) return Claim::maybe;
            double step = input.moved.y - std::exchange(s.moved, input.moved.y);
            // The first drag along the list only notes where it began, so the list doesn't jump by
            // the distance it took to tell. If that was 12 and the next one is 15, it moves by 3.
            if (std::exchange(s.dragged, true))
                box.put("offset", s.target = std::clamp(s.target - step, 0.0, s.limit));
        } else if (std::exchange(s.dragged, false)) {
            box.put("offset", offset, -input.speed.y);
            // A spring without bounce that starts at speed v comes to rest without overshooting if
            // its target is v / sqrt(stiffness) away. With a stiffness of 16, a speed of 800 would
            // carry the list 200 further.
            s.target -= input.speed.y / std::sqrt(springs::glide.stiffness);
            s.glides = true, box.relayout();
            return Claim::sure;
        }
        box.relayout();
        return s.dragged ? Claim::sure : Claim::maybe;
    }

  private:
    Claim scroll(Box& box, double by) const {
        auto& s = box.state<State>(keep);
        // Counts from the target and not from the offset, so that quick steps of a wheel add up
        // while the list is still moving.
        const double target = std::clamp(s.target + by, 0.0, s.limit);
        if (target == s.target) return Claim::no;  // at its end, a list around it goes on
        s.target = target, s.glides = false, box.relayout();
        return Claim::sure;
    }
};

}  // namespace torvale
