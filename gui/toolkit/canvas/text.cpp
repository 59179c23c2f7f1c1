/*
 * Shapes single lines and keeps them by text, style and width, so that one that comes back is not
 * shaped again. Whole lines, cut lines and measured widths share this store.
 */
#include "toolkit/canvas/text.h"

#include <cmath>
#include <functional>
#include <string>
#include <unordered_map>

#include "toolkit/canvas/font.h"
#include "toolkit/canvas/line.h"

namespace torvale {

namespace {

// A returned line lives until the store is full and emptied, so use it before asking for others.
// The line height is not in the key, as it does not change the outlines.
const Line& remember(std::string_view text, TextStyle style, double width,
                     const std::function<TextRow(const TextSource&)>& set) {
    constexpr size_t kMost = 4000;
    static std::unordered_map<std::string, Line> known;
    const std::string key =
        fmt::format("{} {} {} {} {} {}", style.size, style.weight, style.tabular,
                    static_cast<void*>(style.family), width, text);
    if (const auto it = known.find(key); it != known.end()) return it->second;
    if (known.size() >= kMost) known.clear();
    TextRow row = set(TextSource(text, style));
    // One style makes one run, whatever fonts it needs; empty text makes none.
    return known.emplace(key, row.runs.empty() ? Line() : std::move(row.runs[0].line))
        .first->second;
}

}  // namespace

const Line& line_of(std::string_view text, TextStyle style) {
    const auto set = [](const TextSource& source) { return source.row(0, source.text.length()); };
    return remember(text, style, 0, set);
}

const Line& line_within(double width, std::string_view text, TextStyle style) {
    const Line& whole = line_of(text, style);
    if (whole.width <= width + 0.5) return whole;
    return remember(text, style, width, [width](const TextSource& source) {
        return source.cut_row(0, source.text.length(), width);
    });
}

double baseline_in(double height, TextStyle style) {
    style.family = nullptr;  // whatever others say of their height
    const Font& font = *Font::for_style(style).front();
    const double rise = std::round(font.ascent() * style.size);
    const double fall = std::ceil(font.descent() * style.size);
    // With height 30, rise 19 and fall 5, the baseline is at floor(3) + 19 = 22.
    return std::floor((height - rise - fall) / 2) + rise;
}

double text_width(std::string_view text, TextStyle style) {
    // Rounded up to halves: 10.1 gives 10.5.
    return std::ceil(line_of(text, style).width * 2) / 2;
}

}  // namespace torvale
