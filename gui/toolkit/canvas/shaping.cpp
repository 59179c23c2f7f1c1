/*
 * Turns text into outlines and character positions, one row at a time. A TextSource cleans its
 * text once, then finds the stops between visible characters and the order of directions. row()
 * walks the direction runs of a range from left to right, splits them where style or font changes,
 * and has shape() append each piece to the same TextRow, whose width so far is where the next
 * piece begins. cut_row() sets a second, shorter source that ends in an ellipsis.
 */
#include "toolkit/canvas/shaping.h"

#include <hb.h>
#include <unicode/brkiter.h>
#include <unicode/ubidi.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <memory>
#include <ranges>

#include "toolkit/canvas/font.h"

namespace torvale {
namespace {

// As many units, without those that no font can show. A word joiner has no width.
icu::UnicodeString without_controls(icu::UnicodeString text) {
    // Units are swapped one for one, so the ends of styles, which count units, still fit.
    for (int i = 0; i < text.length(); ++i)
        if (u_charType(text[i]) == U_CONTROL_CHAR)
            text.setCharAt(i, text[i] == u'\t' ? u' ' : u'\u2060');
    return text;
}

std::vector<int> find_stops(const icu::UnicodeString& text) {
    static const auto iterator = [] {
        UErrorCode error = U_ZERO_ERROR;
        return std::unique_ptr<icu::BreakIterator>(
            icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), error));
    }();
    std::vector<int> stops;
    iterator->setText(text);
    for (int at = iterator->first(); at != icu::BreakIterator::DONE; at = iterator->next())
        stops.push_back(at);
    return stops;
}

// The first code point decides for the whole visible character. A heart, U+2764, counts as an
// emoji only by the U+FE0F behind it. If no font has the character, the first one shows its sign
// for a missing glyph.
Font& font_for(const icu::UnicodeString& text, int start, int end, const TextStyle& style) {
    const auto& fonts = Font::for_style(style);
    const char32_t first = text.char32At(start);
    const bool is_emoji = u_hasBinaryProperty(first, UCHAR_EMOJI_PRESENTATION) ||
                          text.indexOf(char16_t(0xFE0F), start, end - start) >= 0;
    if (is_emoji && Font::emoji().has(first)) return Font::emoji();
    for (Font* font : fonts) {
        if (font->has(first)) return *font;
    }
    return *fonts.front();
}

}  // namespace

// The stops are taken from the cleaned member, which is declared before them. ICU keeps a pointer
// to the text instead of a copy, so the text has to stay unchanged for as long as order_ is in
// use. The first letter with a strong direction sets that of the paragraph; without one it runs
// rightward.
TextSource::TextSource(icu::UnicodeString whole, std::vector<std::pair<int, TextStyle>> ends)
    : text(without_controls(std::move(whole))), styles(std::move(ends)), stops_(find_stops(text)) {
    UErrorCode error = U_ZERO_ERROR;
    order_ = ubidi_open();
    ubidi_setPara(order_, text.getBuffer(), text.length(), UBIDI_DEFAULT_LTR, nullptr, &error);
}

TextSource::TextSource(std::string_view utf8, TextStyle style)
    : TextSource(icu::UnicodeString::fromUTF8({utf8.data(), int(utf8.size())}),
                 {{std::numeric_limits<int>::max(), style}}) {}

TextSource::~TextSource() {
    ubidi_close(order_);
}

// Odd levels run from right to left.
bool TextSource::runs_leftward() const {
    return ubidi_getParaLevel(order_) % 2 == 1;
}

// Ends are exclusive: with ends at 5 and 9, place 5 has the second style. Places past the last end
// keep the last style.
size_t TextSource::style_at(int place) const {
    const auto ends_after = [&](const auto& style) { return style.first > place; };
    const auto it = std::ranges::find_if(styles, ends_after);
    return size_t(std::min(it - styles.begin(), std::ssize(styles) - 1));
}

// Pieces of one direction from left to right, each in pieces of one style and font.
TextRow TextSource::row(int start, int end) const {
    TextRow row;
    // ICU takes no empty line.
    if (start == end) return row;
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UBiDi, decltype(&ubidi_close)> line(ubidi_open(), ubidi_close);
    ubidi_setLine(order_, start, end, line.get(), &error);
    const int count = ubidi_countRuns(line.get(), &error);
    for (int i = 0; i < count; ++i) {
        int from = 0, length = 0;
        const bool leftward = ubidi_getVisualRun(line.get(), i, &from, &length) == UBIDI_RTL;
        struct Piece {
            int start, end;
            size_t style;
            Font* font;
        };
        std::vector<Piece> pieces;
        // ICU counts from the start of the line: in row(4, 10), a run from 2 with length 3 covers
        // 6 to 9.
        const int run_end = start + from + length;
        auto stop = std::ranges::upper_bound(stops_, start + from);
        for (int at = start + from; at < run_end;) {
            const int next = stop == stops_.end() ? run_end : std::min(*stop++, run_end);
            // Looked up once per visible character, so that its code points are never split
            // between fonts.
            const size_t style = style_at(at);
            Font* font = &font_for(text, at, next, styles[style].second);
            // Neighbours alike are shaped together, or kerning and ligatures between them would be
            // lost.
            if (!pieces.empty() && pieces.back().font == font && pieces.back().style == style)
                pieces.back().end = next;
            else
                pieces.push_back({at, next, style, font});
            at = next;
        }
        // Pieces were gathered in reading order, but the row grows from the left, where the last
        // piece of a leftward run stands.
        if (leftward) std::ranges::reverse(pieces);
        for (const Piece& piece : pieces)
            shape(piece.start, piece.end, leftward, piece.style, *piece.font, row);
    }
    return row;
}

TextRow TextSource::cut_row(int start, int end, double width) const {
    auto characters = row(start, end).characters;
    // Back into reading order, since the cut drops the end of the text and not its right side.
    std::ranges::sort(characters, {}, &TextCharacter::start);
    double left = width - TextSource("…", styles[style_at(start)].second).row(0, 1).width;
    int cut = start;
    for (const auto& character : characters) {
        left -= character.width();
        // With a width of 100, dots of 10 and characters of 30, what is left goes 60, 30, 0, -30:
        // three are kept.
        if (left < -0.5) break;
        cut = character.end;
    }
    while (cut > start && u_isUWhiteSpace(text[cut - 1]))
        --cut;
    // Ends are counted from the new beginning, and a style that reaches the cut also covers the
    // dots. With start 10 and cut 20, ends 15 and 30 become 5 and the maximum. No style is
    // removed, so the indices in the runs still fit the caller's list.
    auto moved = styles;
    for (auto& [style_end, style] : moved)
        style_end = style_end < cut ? style_end - start : std::numeric_limits<int>::max();
    const TextSource beginning(icu::UnicodeString(text, start, cut - start) + char16_t(0x2026),
                               moved);
    TextRow row = beginning.row(0, beginning.text.length());
    // Back to places in the whole text; the dots take the one unit from the cut on.
    for (TextCharacter& character : row.characters)
        character.start += start, character.end += start;
    return row;
}

void TextSource::shape(int start, int end, bool leftward, size_t style, Font& font,
                       TextRow& row) const {
    const TextStyle& look = styles[style].second;
    hb_buffer_t* buffer = hb_buffer_create();
    const auto* units = reinterpret_cast<const uint16_t*>(text.getBuffer());
    // HarfBuzz gets the whole text and a range in it, so letters can join according to their
    // neighbours outside the piece, and clusters are places in the whole text.
    hb_buffer_add_utf16(buffer, units, text.length(), unsigned(start), end - start);
    hb_buffer_set_direction(buffer, leftward ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    hb_buffer_guess_segment_properties(buffer);
    const hb_feature_t tabular{HB_TAG('t', 'n', 'u', 'm'), 1, 0, unsigned(-1)};
    // The flag is the number of features: 0 or 1.
    hb_shape(font.shaper(), buffer, &tabular, look.tabular);

    unsigned count = 0;
    const auto* glyphs = hb_buffer_get_glyph_infos(buffer, &count);
    const auto* places = hb_buffer_get_glyph_positions(buffer, &count);
    const double unit = look.size / font.em();
    // Pieces that differ only in font share a run. Winding fill keeps overlapping parts of glyphs
    // solid.
    if (row.runs.empty() || row.runs.back().style != style) {
        row.runs.push_back({style, row.width, {}});
        row.runs.back().line.ink.setFillRule(Qt::WindingFill);
    }
    Line& line = row.runs.back().line;
    struct Cluster {
        int start;
        double left, right;
    };
    std::vector<Cluster> clusters;
    for (unsigned i = 0; i < count; ++i) {
        // HarfBuzz counts y upward and Qt downward. Offsets are in font units, while outlines are
        // scaled as if an em were 1.
        const auto place = QTransform::fromTranslate(line.width + places[i].x_offset * unit,
                                                     -places[i].y_offset * unit)
                               .scale(look.size, look.size);
        const auto& layers = font.layers(glyphs[i].codepoint);
        for (const auto& [outline, color] : layers)
            line.emoji.emplace_back(place.map(outline), color);
        if (layers.empty()) line.ink.addPath(place.map(font.outline(glyphs[i].codepoint)));
        // A letter and its marks may be several glyphs of one cluster, which then grows to the
        // right.
        if (clusters.empty() || clusters.back().start != int(glyphs[i].cluster))
            clusters.push_back({int(glyphs[i].cluster), row.width, row.width});
        line.width += places[i].x_advance * unit;
        row.width += places[i].x_advance * unit;
        clusters.back().right = row.width;
    }
    hb_buffer_destroy(buffer);

    for (size_t i = 0; i < clusters.size(); ++i) {
        const auto& [from, left, right] = clusters[i];
        // Glyphs come from left to right, so in leftward text the next cluster is the one before.
        // For i = 0 the index wraps to a huge number, fails the test below, and the piece's end is
        // taken.
        const size_t next = leftward ? i - 1 : i + 1;  // in the text; wraps below the first one
        const int to = next < clusters.size() ? clusters[next].start : end;
        std::vector<int> inner{from};
        for (auto it = std::ranges::upper_bound(stops_, from); it != stops_.end() && *it < to; ++it)
            inner.push_back(*it);
        // A ligature of three characters, 30 wide, gives each 10.
        const double width = (right - left) / double(inner.size());
        inner.push_back(to);
        for (size_t n = 0; n + 1 < inner.size(); ++n) {
            // In leftward text the last character stands leftmost: of three, n = 0 takes number 2.
            const size_t which = leftward ? inner.size() - 2 - n : n;
            const double x = left + width * double(n);
            row.characters.push_back({inner[which], inner[which + 1], x, x + width, leftward});
        }
    }
}

}  // namespace torvale
