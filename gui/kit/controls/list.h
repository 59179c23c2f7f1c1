#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <initializer_list>
#include <optional>
#include <ranges>
#include <string>
#include <vector>

#include "kit/color/scheme.h"
#include "kit/controls/elastic.h"
#include "kit/controls/long_name.h"
#include "kit/controls/switch.h"
#include "kit/glyphs/glyphs.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/text.h"

namespace torvale {

// An icon in a colour of its own, by what it is about: before the text of a row.
struct Badge {
    Glyph glyph;
    Fill fill;
    View build() const {
        return Frame{.width = 30,
                     .height = 30,
                     .color = fill.color,
                     .radius = 8,
                     .child = Icon{glyph, 20, fill.ink, 1}};
    }
};

// Offered to lists: whether their icons have colours, and those of connection, data, settings and
// system.
struct RowIcons {
    bool filled = false;
    std::array<Fill, 4> fills = {};
    bool operator==(const RowIcons&) const = default;
};

inline View row_icon(const Glyph& glyph) {
    const RowIcons& icons = above<RowIcons>();
    if (!icons.filled) return Icon{glyph};
    const auto is_one_of = [&](std::initializer_list<Glyph> all) {
        return std::ranges::count(all, glyph) > 0;
    };
    const size_t subject = is_one_of({glyphs::brush, glyphs::language, glyphs::routing}) ? 2
                           : is_one_of({glyphs::info})                                   ? 3
                                                                                         : 0;
    return Badge{glyph, icons.fills[subject]};
}

struct ListInsets {  // offered to lists: there is less room beside them in narrow windows
    double page = 20, row = 20;  // around the cards, and in them
    static ListInsets in(double width) {
        return {width < 400 ? 16.0 : 20.0, width > 402 ? 20.0 : 16.0};
    }
    bool operator==(const ListInsets&) const = default;
};

// How the parts of a row share its width, with the line between it and the next one.
struct RowParts {
    static constexpr double gap = 16;
    bool has_lead, has_trail;
    double room;  // above and below the text
    std::vector<View> children;
    ListEdge edge = above<ListEdge>();
    bool has_badges = above<RowIcons>().filled;
    ListInsets insets = above<ListInsets>();

    double start() const {  // of the text, and of the line
        return insets.row + (!has_lead ? 0 : has_badges ? 42 : 35.5);
    }
    double bleed() const { return 1; }

    Size layout(Box& box, Size offered) const {
        const auto& parts = box.children;
        Box& text = *parts[has_lead];
        const double end_inset = has_trail ? insets.page : insets.row;
        const double width = offered.width - start() - end_inset;
        double height = 44, taken = 0;
        if (has_trail) {
            // A short end takes what it needs. A long one leaves at least half of the row to the
            // text.
            const double free = width - gap, wanted = text.layout({free, fill}).width;
            const Size end = parts.back()->layout({std::max(free - wanted, free / 2), 56});
            taken = std::max(end.width + gap, 32.0);
            height = std::max(height, end.height + 12);
        }
        height = std::max(height, text.layout({width - taken, fill}).height + 2 * room);
        if (has_lead)
            height = std::max(height, parts[0]->layout({has_badges ? 30.0 : 24.0, 56}).height);
        for (auto& part : parts)
            part->at = {insets.row - 2.25, (height - part->size.height) / 2};
        if (has_badges) parts[0]->at.x = insets.row + (30 - parts[0]->size.width) / 2;
        if (has_trail) parts.back()->at.x = offered.width - end_inset - parts.back()->size.width;
        text.at.x = start();
        return {offered.width, height};
    }
    void paint(Box& box, Canvas& canvas) const {
        const Rect area = canvas.on_pixels(box.area());
        const double pixel = 1 / canvas.scale,
                     width = std::max(std::round(0.75 / pixel), 1.0) * pixel;
        // Next to a row that is pressed, or reached by keys, there's no line: neither its own nor
        // that of the row above.
        const bool down = above<Touch>().down || box.parent->focused();
        if (!edge.last && !down)
            canvas.fill({start(), area.bottom() - width, area.width - start() - insets.row, width},
                        theme().line);
        if (!edge.first && down)
            canvas.fill({area.x, area.y - width, area.width, width}, theme().card);
        box.paint_children(canvas);
    }
};

inline View row_title(std::string text) {  // on more lines where the end of the row is long
    return Text{std::move(text), type::body, theme().text, any_lines};
}

struct ListRow {
    std::string name = {};
    View lead = {}, title = {}, subtitle = {}, trail = {};
    std::optional<bool> on = {};  // what can be, has a switch at its end
    bool selected = false;
    std::function<void()> on_tap = {};
    bool opens_menu = false;  // which a press can slide into
    View build() const {
        const View end = on ? Switch{*on, on_tap} : trail;
        return Press{
            .name = name,
            .on_tap = on_tap,
            .at_once = opens_menu,
            .role = on ? Role::toggle : Role::button,
            .checked = on.value_or(selected),
            .color = selected ? theme().selected : theme().card,
            .edge = above<ListEdge>(),
            .child =
                RowParts{
                    .has_lead = bool(lead),
                    .has_trail = bool(end),
                    .room = subtitle ? 10 : 15.5,
                    .children = {lead, Column{.children = {title, subtitle}}, end},
                },
        };
    }
};

struct RowEnd {  // something about the row, which gives way to the icon after it
    static constexpr double gap = 4;
    double beyond;  // reaches over the usual inset
    std::vector<View> children;
    Size layout(Box& box, Size offered) const {
        double left = offered.width + beyond, x = 0, height = 0;
        for (auto& child : box.children | std::views::reverse) {
            const Size own = child->layout({left, offered.height});
            left -= own.width + gap, height = std::max(height, own.height);
        }
        for (auto& child : box.children) {
            child->at = {x, (height - child->size.height) / 2};
            x += child->size.width + gap;
        }
        return {x - gap - beyond, height};
    }
};

// The end of a row that leads to another page.
inline View forward(View value = {}) {
    return RowEnd{6, {value, Icon{glyphs::chevron}}};
}

struct ValueText {  // another one comes gradually
    static constexpr double blur = 4;
    std::string text;
    struct State {
        std::string now;
        Paragraph shown{{{}}}, before{{{}}};
    };
    bool operator==(const ValueText&) const = default;
    double bleed() const { return 3 * blur; }
    Access access(Box&) const { return {Role::text, text}; }
    Size layout(Box& box, Size offered) const {
        auto& s = box.state<State>();
        if (s.now != text && !s.now.empty()) {
            s.before = s.shown;
            box.put("shown", 0), box.put("room", 0);
        }
        s.now = text;
        s.shown = Paragraph({{text, scaled(type::body), theme().soft}},
                            {.width = offered.width, .align = 1});
        Size size = s.shown.size();
        if (box.animate("room", 1, springs::push) < 1)  // there is some for both
            size.width = std::max(size.width, s.before.size().width);
        return {std::min(offered.width, size.width), size.height};
    }
    void paint(Box& box, Canvas& canvas) const {
        const auto& s = box.state<State>();
        const auto write = [&](const Paragraph& text, double part) {
            const Size size = text.size();
            const Point at{box.size.width - size.width, (box.size.height - size.height) / 2};
            const auto draw = [&](Canvas& canvas) { canvas.paragraph(text, at); };
            if (part == 1) return draw(canvas);
            canvas.filtered(Rect{at.x, at.y, size.width, size.height}.grown(3 * blur),
                            {.opacity = part, .blur = blur * (1 - part)}, draw);
        };
        const double shown = box.animate("shown", 1, springs::push);
        if (shown < 1) write(s.before, 1 - shown);
        write(s.shown, shown);
    }
};

// The end of a row that opens a menu with its options.
inline View options(std::string value) {
    return RowEnd{6.3, {ValueText{value}, Icon{glyphs::up_down, 18}}};
}

struct Heading {
    std::string text;
    TextStyle style = type::headline;
    Color color = theme().text;
    int lines = 1;
    Access access(Box&) const { return {Role::heading, text}; }
    View build() const {
        const Text all{text, style, color, lines};
        return lines == 1 ? View(LongName{all}) : all;
    }
};

struct Noted {  // a title with a note at its end, or below it where that would be a long column
    std::vector<View> children;
    Size layout(Box& box, Size offered) const {
        Box &title = *box.children[0], &note = *box.children[1];
        const double height = title.layout({offered.width, fill}).height;
        const Size beside = note.layout({offered.width - title.size.width - 12, fill});
        if (beside.height > 2 * height) {
            title.at = {}, note.at = {0, height};
            return {offered.width, height + note.layout({offered.width, fill}).height};
        }
        const double highest = std::max(height, beside.height);
        title.at = {0, (highest - height) / 2};
        note.at = {offered.width - beside.width, (highest - beside.height) / 2};
        return {offered.width, highest};
    }
};

struct SectionTitle {
    std::string text;
    Text note = {};  // how what follows came about
    View action = {};
    View build() const {
        const double shrinks = std::min((1 + above<TextSize>().factor) / 2, 1.0);
        const double room = (action ? 28 : 35) * shrinks, side = above<ListInsets>().row * shrinks;
        const Heading title{text, type::headline, theme().soft, any_lines};
        const Text said{note.text, type::footnote, note.color, any_lines, 1};
        return Frame{
            .left = side,
            .top = room,
            .right = side,
            .bottom = 6 * shrinks,
            .child = Row{.gap = 12,
                         .children = {wide(note.text.empty() ? View(title) : Noted{{title, said}}),
                                      action}}};
    }
};

}  // namespace torvale
