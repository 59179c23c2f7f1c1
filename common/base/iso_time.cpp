#include "base/iso_time.h"

#include <fmt/format.h>

#include "base/character.h"
#include "base/number.h"

namespace torvale {
namespace {

using namespace std::chrono;

// Takes pieces from the front of a text; the first that isn't there makes it fail for good.
struct Pieces {
    std::string_view rest;
    bool is_good = true;

    int number(size_t digits, int least, int most) {
        const auto value = parse_number<uint16_t>(rest.substr(0, digits));
        is_good = is_good && rest.size() >= digits && value && *value >= least && *value <= most;
        rest.remove_prefix(std::min(digits, rest.size()));
        return is_good ? *value : 0;
    }
    bool take(std::string_view one_of) {
        if (rest.empty() || one_of.find(rest[0]) == one_of.npos) return false;
        rest.remove_prefix(1);
        return true;
    }
    void need(std::string_view one_of) { is_good = take(one_of) && is_good; }
};

}  // namespace

std::string to_iso_time(system_clock::time_point time) {
    const auto day = floor<days>(time);
    const year_month_day date(day);
    const hh_mm_ss clock(floor<microseconds>(time - day));
    std::string text =
        fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", int(date.year()), unsigned(date.month()),
                    unsigned(date.day()), clock.hours().count(), clock.minutes().count(),
                    clock.seconds().count());
    if (clock.subseconds().count() != 0) text += fmt::format(".{:06}", clock.subseconds().count());
    return text + "Z";
}

std::optional<system_clock::time_point> parse_iso_time(std::string_view text) {
    Pieces in{text};
    const year year(in.number(4, 1678, 2261));  // as far as a time point reaches
    in.need("-");
    const month month(in.number(2, 1, 12));
    in.need("-");
    const year_month_day date(year, month, day(in.number(2, 1, 31)));
    in.need("Tt ");
    microseconds time = hours(in.number(2, 0, 23));
    in.need(":");
    time += minutes(in.number(2, 0, 59));
    if (in.take(":")) {
        time += seconds(in.number(2, 0, 59));
        if (in.take(".,")) {
            microseconds place = 100ms;
            for (; !in.rest.empty() && is_digit(in.rest[0]); place /= 10)
                time += place * in.number(1, 0, 9);
        }
    }
    if (!in.take("Zz") && !in.rest.empty()) {
        const bool is_east = in.rest[0] == '+';
        in.need("+-");
        minutes offset = hours(in.number(2, 0, 23));
        in.take(":");
        if (!in.rest.empty()) offset += minutes(in.number(2, 0, 59));
        time -= is_east ? offset : -offset;
    }
    if (!in.is_good || !in.rest.empty() || !date.ok()) return {};
    return sys_days(date) + time;
}

}  // namespace torvale
