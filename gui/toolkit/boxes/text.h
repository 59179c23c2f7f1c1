/*
 * Measures and draws text, icons and gaps. A `Text` of one line is measured and drawn directly;
 * with any other number of lines it hands the work to `Prose`, whose layout keeps a `Paragraph` in
 * the state of the box for access and paint. Layout has to come before paint, which takes that
 * paragraph for granted. Styles are stored as designed and scaled to the user's wishes only when
 * they are used.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "toolkit/boxes/theme.h"
#include "toolkit/canvas/paragraph.h"

namespace torvale {

constexpr int any_lines = TextRoom().lines;

struct Prose {  // on as many lines as it needs, perhaps in several styles
    std::vector<Span> spans;
    int lines = any_lines;  // at most
    double align = 0;
    bool shrinks = false;  // where that shows all of it on one line
    bool operator==(const Prose&) const = default;
    Access access(Box& box) const {
        std::string text;
        for (const Span& span : spans)
            text += span.text;
        // Before the first layout there's no paragraph, and the text counts as not cut.
        const auto& laid = box.state<std::optional<Paragraph>>();
        return {.role = Role::text, .name = text, .is_cut = laid && laid->is_cut()};
    }
    Size layout(Box& box, Size offered) const {
        auto& laid = box.state<std::optional<Paragraph>>();
        // A copy, so that the next layout scales the sizes as given and not ones already scaled.
        std::vector<Span> now = spans;
        for (Span& span : now)
            span.style = scaled(span.style);
        if (shrinks) {
            // Laid out without a limit first, to learn its natural width. If that is 250 and 200
            // are offered, the part is 0.8 and a size of 20 becomes 16; text that fits isn't
            // enlarged.
            const double part = offered.width / Paragraph(now, {}).size().width;
            for (Span& span : now)
                span.style.size *= std::min(part, 1.0);
        }
        return laid.emplace(std::move(now), TextRoom{offered.width, lines, align}).size();
    }
    void paint(Box& box, Canvas& canvas) const {
        canvas.paragraph(*box.state<std::optional<Paragraph>>(), {});
    }
};

inline Access text_access(const Box& box, const std::string& text, TextStyle style) {
    // Layout makes the box as wide as the text or as the offer, whichever is less, so a narrower
    // box means a cut: 90 for a text of 120, say.
    const bool is_cut = box.size.width < text_width(text, scaled(style, &box));
    return {.role = Role::text, .name = text, .is_cut = is_cut};
}

struct Text {
    std::string text;
    TextStyle style = type::body;
    Color color = theme().text;
    int lines = 1;
    double align = 0;
    bool operator==(const Text&) const = default;
    Access access(Box& box) const {
        if (lines != 1) return prose().access(box);
        return text_access(box, text, style);
    }
    Size layout(Box& box, Size offered) const {
        if (lines != 1) return prose().layout(box, offered);
        const TextStyle now = scaled(style);
        return {std::min(offered.width, text_width(text, now)), now.line};
    }
    void paint(Box& box, Canvas& canvas) const {
        // An empty `Prose` will do, since its paint reads only the paragraph that layout left in
        // the state of the box.
        if (lines != 1) return Prose().paint(box, canvas);  // as it was laid out
        canvas.text(text, box.area(), scaled(style), color);
    }

  private:
    // Passes the style unscaled, for `Prose::layout` scales it; doing it here too would apply the
    // factor twice.
    Prose prose() const { return {{{text, style, color}}, lines, align}; }
};

struct ReadAs {  // by who doesn't see what it's made of; without a name, not at all
    std::string name;
    View child;
    Access access(Box&) const { return {Role::text, name}; }
};

struct Icon {
    Glyph glyph;
    double size = 24;
    Color color = theme().soft;
    double fill = 0;  // another one comes gradually
    bool operator==(const Icon&) const = default;
    Size layout(Box&, Size) const { return {size, size}; }
    void paint(Box& box, Canvas& canvas) const {
        const double now = box.animate("fill", fill, Spring::lasting(0.35, 0));
        canvas.save();
        // Swells only while it fills: from its usual size to 1.1 times that halfway, and back.
        // When it empties, it keeps its size.
        if (fill > now) canvas.zoom(box.area(), 1 + 0.1 * std::sin(std::numbers::pi * now));
        canvas.glyph(glyph, box.area(), color, std::clamp(now, 0.0, 1.0));
        canvas.restore();
    }
};

struct Emoji {
    std::string text;
    bool operator==(const Emoji&) const = default;
    Size layout(Box&, Size) const { return {24, 24}; }
    void paint(Box& box, Canvas& canvas) const { canvas.emoji(text, box.area()); }
};

// As large across as along, so it works in a row and in a column.
struct Gap {
    double size;
    bool operator==(const Gap&) const = default;
    Size layout(Box&, Size) const { return {size, size}; }
};

}  // namespace torvale
