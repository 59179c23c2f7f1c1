#include "base/number_ranges.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/number.h"
#include "base/text.h"

namespace torvale {
namespace {

constexpr ptrdiff_t kMostPieces = 28;

Result<uint32_t> read_number(std::string_view text, uint32_t most) {
    text = trim(text, " []");
    if (text.empty() || text.find_first_not_of("0123456789") != text.npos)
        return fail(ErrorKind::InvalidInput, fmt::format("intRanges error, can't parse {}", text));
    auto number = parse_number<uint32_t>(text);
    if (!number || *number > most)
        return fail(ErrorKind::InvalidInput,
                    fmt::format("intRanges error, {} is out of range", text));
    return *number;
}

}  // namespace

Result<std::vector<NumberRange>> parse_number_ranges(std::string_view text, uint32_t most) {
    std::vector<NumberRange> ranges;
    text = trim(text);
    if (text.empty() || text == "*") return ranges;
    std::string pieces(text);
    std::ranges::replace(pieces, ',', '/');
    if (std::ranges::count(pieces, '/') >= kMostPieces)
        return fail(
            ErrorKind::InvalidInput,
            fmt::format("intRanges error, too many ranges to use, maximum support {} ranges",
                        kMostPieces));
    for (std::string_view piece : Split(pieces, '/')) {
        piece = trim(piece);
        if (piece.empty()) continue;
        size_t dash = piece.find('-');
        uint32_t first = TRY(read_number(piece.substr(0, dash), most));
        uint32_t last = dash == piece.npos ? first : TRY(read_number(piece.substr(dash + 1), most));
        ranges.push_back({std::min(first, last), std::max(first, last)});
    }
    return ranges;
}

bool contains(const std::vector<NumberRange>& ranges, uint32_t number) {
    return std::ranges::any_of(ranges, [&](const NumberRange& range) {
        return range.first <= number && number <= range.last;
    });
}

}  // namespace torvale
