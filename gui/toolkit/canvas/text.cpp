#include "toolkit/canvas/text.h"

#include <hb.h>
#include <unicode/ubidi.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <cmath>
#include <string>
#include <unordered_map>

#include "toolkit/canvas/font.h"
#include "toolkit/canvas/line.h"

namespace torvale {
namespace {

// Marks, joiners and the like, which belong to the character before them.
bool continues(char32_t character) {
    return u_hasBinaryProperty(character, UCHAR_GRAPHEME_EXTEND) || character == 0x200D ||
           u_hasBinaryProperty(character, UCHAR_EMOJI_MODIFIER);
}

// The length of the visible character at `start`: letters with their marks, joined emoji, flags.
int cluster_at(const icu::UnicodeString& text, int start, int end) {
    const auto is_half_flag = [&](int at) {
        return at < end && u_hasBinaryProperty(text.char32At(at), UCHAR_REGIONAL_INDICATOR);
    };
    int at = text.moveIndex32(start, 1);
    if (is_half_flag(start) && is_half_flag(at)) at = text.moveIndex32(at, 1);
    while (at < end && continues(text.char32At(at))) {
        const bool joins = text.char32At(at) == 0x200D;
        at = text.moveIndex32(at, 1);
        if (joins && at < end) at = text.moveIndex32(at, 1);
    }
    return at - start;
}

Font& font_for(const icu::UnicodeString& text, int start, int end, int weight) {
    const auto& fonts = Font::for_weight(weight);
    const char32_t first = text.char32At(start);
    const bool is_emoji = u_hasBinaryProperty(first, UCHAR_EMOJI_PRESENTATION) ||
                          text.indexOf(char16_t(0xFE0F), start, end - start) >= 0;
    if (is_emoji && Font::emoji().has(first)) return Font::emoji();
    for (Font* font : fonts) {
        if (font->has(first)) return *font;
    }
    return *fonts.front();
}

void shape(const icu::UnicodeString& text, int start, int end, bool leftward, Font& font,
           TextStyle style, Line& line) {
    hb_buffer_t* buffer = hb_buffer_create();
    const auto* units = reinterpret_cast<const uint16_t*>(text.getBuffer());
    hb_buffer_add_utf16(buffer, units, text.length(), unsigned(start), end - start);
    hb_buffer_set_direction(buffer, leftward ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    hb_buffer_guess_segment_properties(buffer);
    const hb_feature_t tabular{HB_TAG('t', 'n', 'u', 'm'), 1, 0, unsigned(-1)};
    hb_shape(font.shaper(), buffer, &tabular, style.tabular);

    unsigned count = 0;
    const auto* glyphs = hb_buffer_get_glyph_infos(buffer, &count);
    const auto* places = hb_buffer_get_glyph_positions(buffer, &count);
    const double unit = style.size / font.em();
    for (unsigned i = 0; i < count; ++i) {
        const auto place = QTransform::fromTranslate(line.width + places[i].x_offset * unit,
                                                     -places[i].y_offset * unit)
                               .scale(style.size, style.size);
        const auto& layers = font.layers(glyphs[i].codepoint);
        for (const auto& [outline, color] : layers)
            line.emoji.emplace_back(place.map(outline), color);
        if (layers.empty()) line.ink.addPath(place.map(font.outline(glyphs[i].codepoint)));
        line.width += places[i].x_advance * unit;
    }
    hb_buffer_destroy(buffer);
}

// Runs of one direction from left to right, each in pieces of one font.
Line make_line(std::string_view utf8, TextStyle style) {
    Line line;
    line.ink.setFillRule(Qt::WindingFill);
    const auto text = icu::UnicodeString::fromUTF8({utf8.data(), int(utf8.size())});
    UErrorCode error = U_ZERO_ERROR;
    UBiDi* order = ubidi_open();
    ubidi_setPara(order, text.getBuffer(), text.length(), UBIDI_DEFAULT_LTR, nullptr, &error);
    const int runs = ubidi_countRuns(order, &error);
    for (int run = 0; run < runs; ++run) {
        int start = 0, length = 0;
        const bool leftward = ubidi_getVisualRun(order, run, &start, &length) == UBIDI_RTL;
        struct Piece {
            int start, end;
            Font* font;
        };
        std::vector<Piece> pieces;
        for (int at = start, end = start + length; at < end;) {
            const int next = at + cluster_at(text, at, end);
            Font* font = &font_for(text, at, next, style.weight);
            if (!pieces.empty() && pieces.back().font == font)
                pieces.back().end = next;
            else
                pieces.push_back({at, next, font});
            at = next;
        }
        if (leftward) std::ranges::reverse(pieces);
        for (const auto& piece : pieces)
            shape(text, piece.start, piece.end, leftward, *piece.font, style, line);
    }
    ubidi_close(order);
    return line;
}

std::string beginning(const icu::UnicodeString& text, int length) {
    std::string utf8;
    text.tempSubString(0, length).trim().toUTF8String(utf8);
    return utf8 + "…";
}

}  // namespace

const Line& line_of(std::string_view text, TextStyle style) {
    constexpr size_t kMost = 4000;
    static std::unordered_map<std::string, Line> known;
    const std::string key =
        fmt::format("{} {} {} {}", style.size, style.weight, style.tabular, text);
    if (const auto it = known.find(key); it != known.end()) return it->second;
    if (known.size() >= kMost) known.clear();
    return known.emplace(key, make_line(text, style)).first->second;
}

const Line& line_within(double width, std::string_view text, TextStyle style) {
    const Line& whole = line_of(text, style);
    if (whole.width <= width + 0.5) return whole;
    const auto units = icu::UnicodeString::fromUTF8({text.data(), int(text.size())});
    std::vector<int> ends{0};
    while (ends.back() < units.length())
        ends.push_back(ends.back() + cluster_at(units, ends.back(), units.length()));
    const auto fits = [&](int end) {
        return line_of(beginning(units, end), style).width <= width + 0.5;
    };
    const auto first_too_long = std::partition_point(ends.begin() + 1, ends.end(), fits);
    return line_of(beginning(units, *std::prev(first_too_long)), style);
}

double text_width(std::string_view text, TextStyle style) {
    return std::ceil(line_of(text, style).width * 2) / 2;
}

}  // namespace torvale
