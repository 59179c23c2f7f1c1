#include "base/value_range.h"

#include "base/number.h"
#include "base/text.h"

namespace torvale {

Result<ValueRange> parse_value_range(std::string_view text, ValueRange fallback) {
    const std::string_view trimmed = trim(text);
    if (trimmed.empty()) return fallback;
    const auto ends = split_once(trimmed, "-").value_or(std::pair{trimmed, trimmed});
    const auto low = parse_written_number<uint64_t>(trim(ends.first));
    const auto high = parse_written_number<uint64_t>(trim(ends.second));
    if (!low || !high || *low > *high)
        return fail(ErrorKind::InvalidInput, "invalid range: " + std::string(text));
    return ValueRange{*low, *high};
}

}  // namespace torvale
