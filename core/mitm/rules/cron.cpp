#include "mitm/rules/cron.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <span>
#include <string>
#include <vector>

#include "base/number.h"
#include "base/text.h"

namespace torvale::mitm {
namespace {

using namespace std::chrono;

struct Field {
    uint32_t least;
    uint32_t most;
    std::span<const std::string_view> names = {};  // of the values from `least` on
};

constexpr std::string_view kMonths[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                        "jul", "aug", "sep", "oct", "nov", "dec"};
constexpr std::string_view kWeekdays[] = {"sun", "mon", "tue", "wed", "thu", "fri", "sat"};
constexpr Field kFields[] = {{0, 59}, {0, 59},          {0, 23},
                             {1, 31}, {1, 12, kMonths}, {0, 7, kWeekdays}};

bool is_any(std::string_view text) {
    return text == "*" || text == "?";
}

Parsed<uint32_t> parse_value(std::string_view text, const Field& field) {
    const auto name = std::ranges::find(field.names, to_lower(text));
    if (name != field.names.end())
        return field.least + uint32_t(std::distance(field.names.begin(), name));
    const auto value = parse_written_number<uint32_t>(text);
    if (!value || *value < field.least || *value > field.most)
        return refuse(IssueKind::Invalid, fmt::format("{} is not between {} and {}", quote(text),
                                                      field.least, field.most));
    return *value;
}

// Such as "5", "1-5" or "*/15".
Parsed<uint64_t> parse_part(std::string_view part, const Field& field) {
    const auto stepped = split_once(part, "/");
    const std::string_view range = stepped ? stepped->first : part;
    const auto step = stepped ? parse_written_number<uint32_t>(stepped->second) : 1;
    if (!step || *step < 1) return refuse(IssueKind::Invalid, "invalid step in " + quote(part));

    uint32_t low = field.least;
    uint32_t high = field.most;
    if (!is_any(range)) {
        const auto ends = split_once(range, "-");
        low = TRY(parse_value(ends ? ends->first : range, field));
        if (ends)
            high = TRY(parse_value(ends->second, field));
        else if (!stepped)
            high = low;
    }
    if (high < low) return refuse(IssueKind::Invalid, "invalid range " + quote(part));
    uint64_t values = 0;
    for (uint64_t value = low; value <= high; value += *step)
        values |= uint64_t(1) << value;
    return values;
}

Parsed<uint64_t> parse_field(std::string_view text, const Field& field) {
    uint64_t values = 0;
    for (const std::string_view part : Split(text, ','))
        values |= TRY(parse_part(part, field));
    return values;
}

bool has(uint64_t values, auto value) {
    return values >> int64_t(value) & 1;
}

}  // namespace

Parsed<CronSchedule> CronSchedule::parse(std::string_view expression) {
    std::vector<std::string_view> fields;
    for (std::string_view rest = trim(expression); !rest.empty(); rest = trim(rest)) {
        fields.push_back(rest.substr(0, rest.find_first_of(" \t\r\n\f\v")));
        rest.remove_prefix(fields.back().size());
    }
    if (fields.size() != 5 && fields.size() != 6)
        return refuse(IssueKind::Invalid,
                      fmt::format("cron expression {} has {} fields, not 5 or 6", quote(expression),
                                  fields.size()));
    if (fields.size() == 5) fields.insert(fields.begin(), "0");

    CronSchedule schedule;
    uint64_t* const sets[] = {&schedule.seconds_, &schedule.minutes_, &schedule.hours_,
                              &schedule.days_,    &schedule.months_,  &schedule.weekdays_};
    for (size_t i = 0; i < std::size(sets); ++i)
        *sets[i] = TRY(parse_field(fields[i], kFields[i]));
    if (has(schedule.weekdays_, 7)) schedule.weekdays_ |= 1;  // Sunday, too
    schedule.any_day_ = is_any(fields[3]);
    schedule.any_weekday_ = is_any(fields[5]);
    return schedule;
}

// Where both are given, one of them is enough.
bool CronSchedule::includes(sys_days day) const {
    const bool day_fits = has(days_, unsigned(year_month_day(day).day()));
    const bool weekday_fits = has(weekdays_, weekday(day).c_encoding());
    return any_day_ || any_weekday_ ? day_fits && weekday_fits : day_fits || weekday_fits;
}

std::optional<CronSchedule::Time> CronSchedule::next_after(Time now, const Offset& offset) const {
    constexpr days kHorizon(2928);
    constexpr uint64_t kEveryHour = (1 << 24) - 1;
    const auto midnight = [&](sys_days day) { return day - offset(day - offset(day)); };
    const Time local_now = now + offset(now);
    for (Time time = now + 1s; time < now + kHorizon;) {
        const Time local = time + offset(time);
        const sys_days day = floor<days>(local);
        const year_month_day date(day);
        const seconds clock = local - day;
        if (!has(months_, unsigned(date.month()))) {
            const sys_days next_month = (date.year() / date.month() + months(1)) / 1;
            time = std::max(time + 1s, midnight(next_month));
        } else if (!includes(day)) {
            time = std::max(time + 1s, midnight(day + days(1)));
        } else if (!has(hours_, clock / 1h)) {
            time += 1h - clock % 1h;
        } else if (!has(minutes_, clock % 1h / 1min)) {
            time += 1min - clock % 1min;
        } else if (has(seconds_, clock % 1min / 1s) &&
                   (local > local_now || hours_ == kEveryHour)) {
            return time;
        } else {
            time += 1s;
        }
    }
    return {};
}

}  // namespace torvale::mitm
