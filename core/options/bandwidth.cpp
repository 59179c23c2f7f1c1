#include "options/bandwidth.h"

#include <algorithm>
#include <limits>

#include "base/number.h"
#include "base/text.h"

namespace torvale {
namespace {

constexpr uint64_t kMost = std::numeric_limits<uint64_t>::max();

uint64_t multiply(uint64_t number, uint64_t by) {
    uint64_t product;
    return __builtin_mul_overflow(number, by, &product) ? kMost : product;
}

// Of "bps", "Mbps" and the like; 0: no such unit.
uint64_t unit_factor(std::string_view unit) {
    if (unit.size() == 3) return 1;
    if (unit.size() != 4) return 0;
    switch (unit[0]) {
        case 'K':
            return 1'000;
        case 'M':
            return 1'000'000;
        case 'G':
            return 1'000'000'000;
        case 'T':
            return 1'000'000'000'000;
        default:
            return 0;
    }
}

}  // namespace

uint64_t parse_bandwidth(std::string_view text) {
    text = trim(text);
    const size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    const auto number = parse_number<uint64_t>(text.substr(0, digits));
    if (!number) return 0;

    const std::string_view unit = trim(text.substr(digits));
    if (unit.empty()) return multiply(*number, 1'000'000) / 8;
    if (unit.ends_with("bps")) return multiply(*number, unit_factor(unit)) / 8;
    if (unit.ends_with("Bps")) return multiply(*number, unit_factor(unit));
    return 0;
}

std::optional<BrutalRates> read_brutal(SectionReader& reader, std::string_view key) {
    auto block = reader.section(key);
    if (!block) return {};
    const bool enabled = block->flag("enabled");
    const std::string up = block->text("up");
    const std::string down = block->text("down");
    if (!enabled) return {};
    return BrutalRates{parse_bandwidth(up), parse_bandwidth(down)};
}

}  // namespace torvale
