/*
 * Lays out text in several styles as rows and tells where places, points and selections lie in
 * them. The constructor joins the spans into one UTF-16 string, splits it at line feeds and breaks
 * each part into rows, stacked by adding up size.height; align() comes last, since it needs the
 * final width. Rows count in UTF-16 units of the whole text while callers speak in UTF-8 bytes, so
 * questions are translated through bytes.
 */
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

    struct Part {  // between two line feeds
        int start = 0, end = 0;
        size_t first_row = 0;
    };

    Laid(std::vector<Span> spans, const TextRoom& room, const Laid* before = nullptr);
    void add_text(const Laid* before);
    bool add_known(const Laid& before, size_t which, const Part& part);
    void add_part(const TextSource& source, int start, bool is_last);
    void add_row(const TextSource& source, int part, int start, int end, TextRow row);
    void align();

    // A place inside a character goes to the next one. For "é!" bytes is {0, 2, 3}, so both 1 and
    // 2 give unit 1.
    int to_units(size_t place) const {
        return int(std::ranges::lower_bound(bytes, place) - bytes.begin());
    }
    // The last row that begins at or before the place. It needs rows in rising order and at least
    // one of them; add_text() sees to both.
    const Placed& row_of(int place) const {
        const auto begins_before = [&](const Placed& row) { return row.start <= place; };
        return *std::prev(std::partition_point(rows.begin() + 1, rows.end(), begins_before));
    }

    std::vector<Span> spans;
    icu::UnicodeString text;
    std::vector<size_t> bytes;  // the place in UTF-8 of each one in UTF-16
    std::vector<std::pair<int, TextStyle>> styles;
    std::vector<Part> parts;
    std::vector<Placed> rows;
    const TextRoom room;
    Size size;
    bool is_cut = false;
};

Paragraph::Laid::Laid(std::vector<Span> all, const TextRoom& r, const Laid* before)
    : spans(std::move(all)), room(r) {
    size_t done = 0;
    for (const Span& span : spans) {
        const auto length = int(span.text.size());
        for (int at = 0; at < length;) {
            const int start = at;
            UChar32 character = 0;
            U8_NEXT_OR_FFFD(span.text.data(), at, length, character);
            text.append(character);
            // A character beyond U+FFFF takes two units, and both get the place of its first byte.
            bytes.resize(size_t(text.length()), done + size_t(start));
        }
        done += span.text.size();
        styles.emplace_back(text.length(), span.style);
    }
    bytes.push_back(done);
    // Old rows fit only if both texts are one span of the same style in the same room. A limit on
    // lines rules them out, as a cut depends on all rows before it. Colour may differ, for
    // painting reads it from the new spans.
    const bool is_alike = before && spans.size() == 1 && before->spans.size() == 1 &&
                          spans[0].style == before->spans[0].style && room == before->room &&
                          room.lines == TextRoom().lines;
    add_text(is_alike ? before : nullptr);
    align();
}

// Each part between two line feeds has a direction of its own.
void Paragraph::Laid::add_text(const Laid* before) {
    size_t added = 0;  // parts since then; less than none: they are fewer now
    if (before) {
        rows.reserve(before->rows.size() + 1);
        const char16_t* units = text.getBuffer();
        // With 3 parts before and 4 now this is 1: part 3 is compared with the old 3, which isn't
        // there, then with the old 2. A negative difference wraps around, and subtracting it wraps
        // back.
        added = size_t(std::count(units, units + text.length(), u'\n')) + 1 - before->parts.size();
    }
    // Start may equal the length: empty text, or a line feed at the end, still gives a row, so
    // there is always one.
    for (int start = 0; start <= text.length() && !is_cut;) {
        int end = text.indexOf(u'\n', start);
        if (end < 0) end = text.length();
        const size_t which = parts.size();
        parts.push_back({start, end, rows.size()});
        if (before && (add_known(*before, which, parts.back()) ||
                       add_known(*before, which - added, parts.back()))) {
            start = end + 1;
            continue;
        }
        auto own = styles;
        // Spans that ended before this part stay in the list at 0, because painting uses a run's
        // style as an index into all spans.
        for (auto& style : own)
            style.first = std::max(style.first - start, 0);
        const TextSource source(icu::UnicodeString(text, start, end - start), std::move(own));
        add_part(source, start, end == text.length());
        start = end + 1;
    }
}

// Copies an old part's rows if its text is the same, without shaping it again. Units shift along
// with the part and tops are stacked anew; left is set later by align(). An index out of range,
// even a wrapped one, is no match.
bool Paragraph::Laid::add_known(const Laid& before, size_t which, const Part& part) {
    if (which >= before.parts.size()) return false;
    const Part& known = before.parts[which];
    const int length = part.end - part.start, moved = part.start - known.start;
    if (known.end - known.start != length ||
        text.compare(part.start, length, before.text, known.start, length) != 0)
        return false;
    const bool is_last = which + 1 == before.parts.size();
    const size_t end = is_last ? before.rows.size() : before.parts[which + 1].first_row;
    for (size_t i = known.first_row; i < end; ++i) {
        Placed row = before.rows[i];
        row.start += moved, row.end += moved, row.top = size.height;
        for (auto& character : row.characters)
            character.start += moved, character.end += moved;
        size.height += row.height, size.width = std::max(size.width, row.width);
        rows.push_back(std::move(row));
    }
    return true;
}

void Paragraph::Laid::add_part(const TextSource& source, int part, bool is_last) {
    static const auto iterator = [] {
        UErrorCode error = U_ZERO_ERROR;
        return std::unique_ptr<icu::BreakIterator>(
            icu::BreakIterator::createLineInstance(icu::Locale::getRoot(), error));
    }();
    const int length = source.text.length();
    TextRow whole = source.row(0, length);
    const bool fits = whole.width <= room.width + 0.5;
    // One row is enough. But if more parts follow, another row must still be free, or this one has
    // to be cut below.
    if (fits && (is_last || int(rows.size()) + 1 < room.lines))
        return add_row(source, part, 0, length, std::move(whole));

    auto characters = std::move(whole.characters);
    // Breaking goes in reading order, while a row lists its characters from left to right, as at()
    // expects.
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
            // Spaces may hang over the edge, and the first character always gets in, so that even
            // a very narrow room can't stop progress.
            if (width > room.width + 0.5 && !is_space(characters[next]) && next > first) break;
            if (iterator->isBoundary(characters[next].end)) can_break = next + 1;
        }
        // With room for 50 and characters 10 wide, "aaa bbb" stops at index 5. The last break was
        // after the space, so the row gets "aaa" and the next begins at 4. Without such a break
        // the word is split right here.
        if (next < characters.size() && can_break > first) next = can_break;
        size_t last = next;  // spaces at the end hang over
        // The last row of a part keeps its spaces, so the caret can still follow them.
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
    // Counted even without runs, so that an empty row has the height of its style.
    note(first);
    for (const TextRun& run : placed.runs)
        note(run.style);
    size.height += placed.height;
    size.width = std::max(size.width, placed.width);
    rows.push_back(std::move(placed));
}

void Paragraph::Laid::align() {
    // Up to the next half pixel: 10.2 becomes 10.5.
    size.width = std::max(std::ceil(size.width * 2) / 2, room.least_width);
    for (Placed& row : rows) {
        // Mirrored for leftward rows: with 40 to spare and align 0 they stand 40 in, the others at
        // 0.
        const double left = (size.width - row.width) * (row.leftward ? 1 - room.align : room.align);
        row.left = rows.size() == 1 && !room.least_width ? 0 : left;  // it has the width it needs
    }
}

Paragraph::Paragraph(std::vector<Span> spans, TextRoom room)
    : laid_(std::make_shared<const Laid>(std::move(spans), room)) {}

Paragraph::Paragraph(std::vector<Span> spans, TextRoom room, const Paragraph& before)
    : laid_(std::make_shared<const Laid>(std::move(spans), room, before.laid_.get())) {}

Size Paragraph::size() const {
    return laid_->size;
}

bool Paragraph::is_cut() const {
    return laid_->is_cut;
}

size_t Paragraph::at(Point point) const {
    const auto is_above = [&](const Laid::Placed& row) { return row.top <= point.y; };
    const auto& rows = laid_->rows;
    // A point above all rows falls into the first, one below them into the last.
    const auto& row = *std::prev(std::partition_point(rows.begin() + 1, rows.end(), is_above));
    const double x = point.x - row.left;
    for (const auto& character : row.characters) {
        if (x >= character.right && &character != &row.characters.back()) continue;
        // The half where reading begins gives the character's start, the other its end; for a
        // leftward one that is the right half.
        const bool is_left = x < (character.left + character.right) / 2;
        return laid_
            ->bytes[size_t(is_left != character.leftward ? character.start : character.end)];
    }
    return laid_->bytes[size_t(row.start)];
}

Rect Paragraph::caret(size_t place) const {
    const int unit = laid_->to_units(place);
    const auto& row = laid_->row_of(unit);
    // Starts at the edge where the row's text begins. The end of the character before the place is
    // better, and the beginning of the one at it best. A place among spaces dropped at a break is
    // held to the row's end.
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
            // Characters covered in part don't count. Those left out split the area, so mixed
            // directions can give several in one row.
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
    const Rect seen = this->seen();
    for (const auto& row : paragraph.laid_->rows) {
        const double top = at.y + row.top, room = row.height;  // letters may reach that far out
        // Leaves a margin of one row height above and below; if the visible area is empty, no row
        // is skipped.
        if (!seen.empty() && (top + 2 * room < seen.y || top - room > seen.bottom())) continue;
        for (const TextRun& run : row.runs) {
            const Span& span = paragraph.laid_->spans[run.style];
            const Point base = at + Point{row.left + run.left, row.top + row.base};
            set(run.line, base, span.color);
            if (span.underlined) fill({base.x, base.y + 2, run.line.width, 1}, span.color);
        }
    }
}

}  // namespace torvale
