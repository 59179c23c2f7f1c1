/*
 * Turns times, amounts of data and hard-wrapped paragraphs into text for display. The language
 * matters only for times, as the caller passes it; amounts look the same in both. join_lines goes
 * through a paragraph line by line, remembers the indent and length of the line before, and asks
 * begins_something whether a line must stay apart. Nothing is kept between calls, but format_time
 * rereads the time zone of the whole process.
 */
#include "texts/format.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "base/character.h"
#include "base/text.h"

namespace torvale {
namespace {

// Works from the right, so that an inserted comma doesn't move the places still to come: 1234567
// becomes 1234,567 at 4, then 1,234,567 at 1. Going on only above 3 keeps a comma from the front
// of “123”.
std::string group(uint64_t number) {  // "12,345"
    std::string digits = std::to_string(number);
    for (size_t at = digits.size(); at > 3;)
        digits.insert(at -= 3, ",");
    return digits;
}

// A field, an entry of a list, or who has the rights since when.
bool begins_something(std::string_view line) {
    if (line.starts_with("Copyright ")) {
        // Needs a character after the space, so lines must come without spaces at their end;
        // join_lines passes them trimmed. The sign © takes two bytes in UTF-8, and only the first
        // is compared.
        const char next = line[line.find(' ') + 1];
        return is_digit(next) || next == '(' || next == "©"[0];
    }
    const std::string_view first = line.substr(0, line.find(' '));
    // A line of one word, such as “met:”, is taken for the end of a sentence, even if it looks
    // like a field.
    if (first.empty() || first.size() == line.size()) return false;
    const bool is_field = first.back() == ':' && first[0] >= 'A' && first[0] <= 'Z';
    // Short words need more than a point at the end: “2.”, “(b)” and “a)” are entries, but “etc.”
    // isn't, as it starts with a letter and has more than two characters.
    const bool is_entry = is_one_of(first, {"*", "-", "•", "©", "(c)", "(C)"}) ||
                          (first.size() <= 4 && (first.back() == ')' || first.back() == '.') &&
                           (first[0] == '(' || is_digit(first[0]) || first.size() == 2));
    // A word of figures alone gives npos, hence the min. Exactly four must lead: “1997” and
    // “2013-2015,” are years, “02110-1301” has five and is none.
    const size_t figures = std::min(first.find_first_not_of("0123456789"), first.size());
    const bool is_year =
        figures == 4 && (first.size() == 4 || is_one_of(first.substr(4, 1), {"-", ","}));
    return is_field || is_entry || is_year;
}

}  // namespace

std::string join_lines(std::string_view paragraph) {
    constexpr size_t kFull = 55;
    std::string text;
    size_t indent = 0, length = 0;
    for (const std::string_view line : Split(paragraph, '\n')) {
        const std::string_view words = trim(line) == "." ? "" : trim(line);
        // Keeps the indent of the line before while storing this one's. A blank line stores npos,
        // which does no harm: its length of 0 already stops the next line from being joined.
        const size_t before = std::exchange(indent, line.find_first_not_of(' '));
        const bool goes_on =
            length >= kFull && indent >= before && !words.empty() && !begins_something(words);
        // While text is empty no separator is added, so blank lines at the start vanish.
        if (!text.empty()) text += goes_on ? ' ' : '\n';
        text += words;
        // Counts the bytes of this line alone, not of what was joined, so a short last line ends
        // its paragraph.
        length = words.size();
    }
    return text;
}

std::string format_time(std::chrono::system_clock::time_point time, Language in) {
    const std::time_t seconds = std::chrono::system_clock::to_time_t(time);
    std::tm local{};
    tzset();  // the user may have travelled
    localtime_r(&seconds, &local);
    const int year = local.tm_year + 1900, month = local.tm_mon + 1;
    const std::string clock = fmt::format("{:02}:{:02}", local.tm_hour, local.tm_min);
    if (in == Language::Chinese)
        return fmt::format("{}/{:02}/{:02} {}", year, month, local.tm_mday, clock);
    return fmt::format("{:02}/{:02}/{}, {}", month, local.tm_mday, year, clock);
}

std::string format_bytes(int64_t bytes) {
    // Negated as unsigned, because the smallest int64_t has no positive counterpart; it becomes
    // 2^63 here.
    const uint64_t size = bytes < 0 ? -uint64_t(bytes) : uint64_t(bytes);
    // The unit is a power of two, chosen before rounding: one byte below 2^30 still counts as
    // megabytes and shows as “1,024.0 MB”.
    const int unit = size < 1ull << 30 ? 20 : size < 1ull << 40 ? 30 : 40;
    // Rounded to tenths; whole and rest apart, for the largest numbers to fit.
    const uint64_t whole = size >> unit, rest = size & ((1ull << unit) - 1);
    // Adds half a tenth before cutting off, doubled throughout to stay in whole numbers. For
    // 52,429 bytes: (1,048,580 + 1,048,576) >> 21 is 1, so 0.1 MB; for 52,428 it is 0.
    const uint64_t tenths = whole * 10 + ((rest * 20 + (1ull << unit)) >> (unit + 1));
    return fmt::format("{}{}.{} {}", bytes < 0 ? "-" : "", group(tenths / 10), tenths % 10,
                       unit == 20   ? "MB"
                       : unit == 30 ? "GB"
                                    : "TB");
}

}  // namespace torvale
