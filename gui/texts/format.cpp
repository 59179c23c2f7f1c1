#include "texts/format.h"

#include <ctime>

namespace torvale {
namespace {

std::string group(uint64_t number) {  // "12,345"
    std::string digits = std::to_string(number);
    for (size_t at = digits.size(); at > 3;)
        digits.insert(at -= 3, ",");
    return digits;
}

}  // namespace

std::string format_time(std::chrono::system_clock::time_point time, Language in) {
    const std::time_t seconds = std::chrono::system_clock::to_time_t(time);
    std::tm local{};
    localtime_r(&seconds, &local);
    const int year = local.tm_year + 1900, month = local.tm_mon + 1;
    const std::string clock = fmt::format("{:02}:{:02}", local.tm_hour, local.tm_min);
    if (in == Language::Chinese)
        return fmt::format("{}/{:02}/{:02} {}", year, month, local.tm_mday, clock);
    return fmt::format("{:02}/{:02}/{}, {}", month, local.tm_mday, year, clock);
}

std::string format_bytes(int64_t bytes) {
    const uint64_t size = bytes < 0 ? -uint64_t(bytes) : uint64_t(bytes);
    const int unit = size < 1ull << 30 ? 20 : size < 1ull << 40 ? 30 : 40;
    // Rounded to tenths; whole and rest apart, for the largest numbers to fit.
    const uint64_t whole = size >> unit, rest = size & ((1ull << unit) - 1);
    const uint64_t tenths = whole * 10 + ((rest * 20 + (1ull << unit)) >> (unit + 1));
    return fmt::format("{}{}.{} {}", bytes < 0 ? "-" : "", group(tenths / 10), tenths % 10,
                       unit == 20   ? "MB"
                       : unit == 30 ? "GB"
                                    : "TB");
}

}  // namespace torvale
