#include "toolkit/canvas/paragraph.h"

#include <unicode/brkiter.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cmath>

#include "toolkit/canvas/canvas.h"
#include "toolkit/canvas/line.h"
#include "toolkit/canvas/shaping.h"

namespace torvale {

struct Paragraph::Laid {
    struct Placed : TextRow {
        int start = 0, end = 0;  // without the spaces or the line feed between two rows
        double left = 0, top = 0, base = 0, height = 0;
        bool leftward = false;
    };

    Laid(std::vector<Span> spans, const TextRoom& room);
    void add_text(const TextRoom& room);
    void add_part(const TextSource& source, int start, const TextRoom& room, bool is_last);
    void add_row(const TextSource& source, int part, int start, int end, TextRow row);
    void align(const TextRoom& room);

    int to_units(size_t place) const {
        return int(std::ranges::lower_bound(bytes, place) - bytes.begin());
    }
    const Placed& row_of(int place) const {
        const auto begins_before = [&](const Placed& row) { return row.start <= place; };
        return *std::prev(std::partition_point(rows.begin() + 1, rows.end(), begins_before));
    }

    std::vector<Span> spans;
    icu::UnicodeString text;
    std::vector<size_t> bytes;  // the place in UTF-8 of each one in UTF-16
    std::vector<std::pair<int, TextStyle>> styles;
    std::vector<Placed> rows;
    Size size;
    bool is_cut = false;
};

Paragraph::Laid::Laid(std::vector<Span> parts, const TextRoom& room) : spans(std::move(parts)) {
    size_t before = 0;
    for (const Span& span : spans) {
        const auto length = int(span.text.size());
        for (int at = 0; at < length;) {
            const int start = at;
            UChar32 character = 0;
            U8_NEXT_OR_FFFD(span.text.data(), at, length, character);
            text.append(character);
            bytes.resize(size_t(text.length()), before + size_t(start));
        }
        before += span.text.size();
        styles.emplace_back(text.length(), span.style);
    }
    bytes.push_back(before);
    add_text(room);
    align(room);
}

// Each part between two line feeds has a direction of its own.
void Paragraph::Laid::add_text(const TextRoom& room) {
    for (int start = 0; start <= text.length() && !is_cut;) {
        int end = text.indexOf(u'\n', start);
        if (end < 0) end = text.length();
        auto own = styles;
        for (auto& style : own)
            style.first = std::max(style.first - start, 0);
        const TextSource source(icu::UnicodeString(text, start, end - start), std::move(own));
        add_part(source, start, room, end == text.length());
        start = end + 1;
    }
}

void Paragraph::Laid::add_part(const TextSource& source, int part, const TextRoom& room,
                               bool is_last) {
    static const auto iterator = [] {
        UErrorCode error = U_ZERO_ERROR;
        return std::unique_ptr<icu::BreakIterator>(
            icu::BreakIterator::createLineInstance(icu::Locale::getRoot(), error));
    }();
    const int length = source.text.length();
    TextRow whole = source.row(0, length);
    const bool fits = whole.width <= room.width + 0.5;
    if (fits && (is_last || int(rows.size()) + 1 < room.lines))
        return add_row(source, part, 0, length, std::move(whole));

    auto characters = std::move(whole.characters);
    std::ranges::sort(characters, {}, &TextCharacter::start);
    iterator->setText(source.text);
    const auto is_space = [&](const TextCharacter& c) {
        return u_isUWhiteSpace(source.text.char32At(c.start)) != 0;
    };
    for (size_t first = 0; first < characters.size() || length == 0;) {
        const int start = length ? characters[first].start : 0;
        if (int(rows.size()) + 1 == room.lines) {  // where more follows
            double left = room.width;
            for (size_t i = first; i < characters.size(); ++i)
                left -= characters[i].width();
            is_cut = left < -0.5 || !is_last;
            return add_row(
                source, part, start, length,
                is_cut ? source.cut_row(start, length, room.width) : source.row(start, length));
        }
        double width = 0;
        size_t next = first, can_break = first;
        for (; next < characters.size(); ++next) {
            width += characters[next].width();
            if (width > room.width + 0.5 && !is_space(characters[next]) && next > first) break;
            if (iterator->isBoundary(characters[next].end)) can_break = next + 1;
        }
        if (next < characters.size() && can_break > first) next = can_break;
        size_t last = next;  // spaces at the end hang over
        while (next < characters.size() && last > first && is_space(characters[last - 1]))
            --last;
        const int end = last > first ? characters[last - 1].end : start;
        add_row(source, part, start, end, source.row(start, end));
        first = next;
        if (length == 0) return;
    }
}

void Paragraph::Laid::add_row(const TextSource& source, int part, int start, int end, TextRow row) {
    Placed placed{std::move(row), part + start, part + end};
    for (auto& character : placed.characters)
        character.start += part, character.end += part;
    placed.leftward = source.runs_leftward();
    placed.top = size.height;
    const size_t first = source.style_at(start);
    const auto note = [&](size_t style) {
        const TextStyle& look = spans[style].style;
        placed.height = std::max(placed.height, look.line);
        placed.base = std::max(placed.base, baseline_in(look.line, look));
    };
    note(first);
    for (const TextRun& run : placed.runs)
        note(run.style);
    size.height += placed.height;
    size.width = std::max(size.width, placed.width);
    rows.push_back(std::move(placed));
}

void Paragraph::Laid::align(const TextRoom& room) {
    size.width = std::max(std::ceil(size.width * 2) / 2, room.least_width);
    for (Placed& row : rows) {
        const double left = (size.width - row.width) * (row.leftward ? 1 - room.align : room.align);
        row.left = rows.size() == 1 && !room.least_width ? 0 : left;  // it has the width it needs
    }
}

Paragraph::Paragraph(std::vector<Span> spans, TextRoom room)
    : laid_(std::make_shared<const Laid>(std::move(spans), room)) {}

Size Paragraph::size() const {
    return laid_->size;
}

bool Paragraph::is_cut() const {
    return laid_->is_cut;
}

size_t Paragraph::at(Point point) const {
    const auto is_above = [&](const Laid::Placed& row) { return row.top <= point.y; };
    const auto& rows = laid_->rows;
    const auto& row = *std::prev(std::partition_point(rows.begin() + 1, rows.end(), is_above));
    const double x = point.x - row.left;
    for (const auto& character : row.characters) {
        if (x >= character.right && &character != &row.characters.back()) continue;
        const bool is_left = x < (character.left + character.right) / 2;
        return laid_
            ->bytes[size_t(is_left != character.leftward ? character.start : character.end)];
    }
    return laid_->bytes[size_t(row.start)];
}

Rect Paragraph::caret(size_t place) const {
    const int unit = laid_->to_units(place);
    const auto& row = laid_->row_of(unit);
    double x = row.leftward ? row.width : 0;
    for (const auto& character : row.characters) {
        if (character.end <= unit && character.end == std::min(unit, row.end))
            x = character.leftward ? character.left : character.right;
        if (character.start == unit) {
            x = character.leftward ? character.right : character.left;
            break;
        }
    }
    return {row.left + x, row.top, 0, row.height};
}

std::vector<Rect> Paragraph::areas(size_t start, size_t end) const {
    const int from = laid_->to_units(start), to = laid_->to_units(end);
    std::vector<Rect> areas;
    for (const auto& row : laid_->rows) {
        for (const auto& character : row.characters) {
            if (character.start < from || character.end > to) continue;
            const Rect area{row.left + character.left, row.top, character.width(), row.height};
            if (!areas.empty() && areas.back().y == area.y &&
                std::abs(areas.back().right() - area.x) < 0.01)
                areas.back().width += area.width;
            else
                areas.push_back(area);
        }
    }
    return areas;
}

void Canvas::paragraph(const Paragraph& paragraph, Point at) {
    for (const auto& row : paragraph.laid_->rows) {
        for (const TextRun& run : row.runs) {
            const Span& span = paragraph.laid_->spans[run.style];
            const Point base = at + Point{row.left + run.left, row.top + row.base};
            set(run.line, base, span.color);
            if (span.underlined) fill({base.x, base.y + 2, run.line.width, 1}, span.color);
        }
    }
}

}  // namespace torvale
