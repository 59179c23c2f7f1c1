#include "mitm/rules/cron.h"

#include <gtest/gtest.h>

#include "base/iso_time.h"

namespace torvale::mitm {
namespace {

using namespace std::chrono_literals;
using Time = CronSchedule::Time;

Time at(std::string_view text) {
    return std::chrono::floor<std::chrono::seconds>(parse_iso_time(text).value());
}

// As in Berlin: an hour ahead, two in summer.
std::chrono::seconds berlin(Time time) {
    return time >= at("2026-03-29 01:00") && time < at("2026-10-25 01:00") ? 2h : 1h;
}

TEST(CronSchedule, FindsTheNextTimes) {
    const struct {
        const char* expression;
        const char* now;
        std::vector<const char*> next;  // in UTC
    } cases[] = {
        {"*/15 * * * * ?", "2026-01-01 00:00:01", {"2026-01-01 00:00:15", "2026-01-01 00:00:30"}},
        {"*/15 * * * *", "2026-01-01 00:00", {"2026-01-01 00:15", "2026-01-01 00:30"}},
        {"0 8 * * MON-fri", "2026-01-02 07:00", {"2026-01-05 07:00", "2026-01-06 07:00"}},
        {"0 0 1 * 1", "2026-01-26 12:00", {"2026-01-31 23:00", "2026-02-01 23:00"}},
        {"0 0 * 1 7", "2026-12-31 00:00", {"2027-01-02 23:00"}},
        {"0 0 29 2 *", "2026-01-01 00:00", {"2028-02-28 23:00"}},
        {"0 0 30 2 ?", "2026-01-01 00:00", {}},
        // There is no 02:30 on the day when summer begins, and there are two when it ends.
        {"30 2 * * *", "2026-03-28 00:00", {"2026-03-28 01:30", "2026-03-30 00:30"}},
        {"30 2 * * *", "2026-10-24 12:00", {"2026-10-25 00:30", "2026-10-26 01:30"}},
        {"30 * * * *", "2026-10-25 00:00", {"2026-10-25 00:30", "2026-10-25 01:30"}},
    };
    for (const auto& test : cases) {
        const auto schedule = CronSchedule::parse(test.expression);
        ASSERT_TRUE(schedule) << schedule.error().message;
        Time now = at(test.now);
        for (const char* next : test.next) {
            const auto found = schedule->next_after(now, berlin);
            ASSERT_TRUE(found) << test.expression;
            EXPECT_EQ(to_iso_time(*found), to_iso_time(at(next))) << test.expression;
            now = *found;
        }
        if (test.next.empty()) EXPECT_FALSE(schedule->next_after(now, berlin));
    }
}

TEST(CronSchedule, SaysWhatIsWrong) {
    const std::pair<const char*, const char*> cases[] = {
        {"* * * *", R"(cron expression "* * * *" has 4 fields, not 5 or 6)"},
        {"5-1 * * * *", R"(invalid range "5-1")"},
        {"*/0 * * * *", R"(invalid step in "*/0")"},
        {"61 * * * *", R"("61" is not between 0 and 59)"},
        {"* * * foo *", R"("foo" is not between 1 and 12)"},
    };
    for (const auto& [expression, message] : cases) {
        const auto schedule = CronSchedule::parse(expression);
        ASSERT_FALSE(schedule) << expression;
        EXPECT_EQ(schedule.error().message, message);
    }
}

}  // namespace
}  // namespace torvale::mitm
