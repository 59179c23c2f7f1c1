/*
 * Checks the formatting functions at the edges of their rules: where rounding and units change,
 * when the time zone changes while the program runs, and which lines of a wrapped paragraph are
 * joined. The time test sets TZ for the whole process, so its steps depend on their order.
 */
#include "texts/format.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <ctime>

namespace torvale {
namespace {

TEST(Format, Bytes) {
    // Pairs on both sides of a limit: 52,428 and 52,429 for rounding up to a tenth, 1,073,741,823
    // and the next for the unit. INT64_MIN can't be negated as signed.
    const std::pair<int64_t, std::string_view> kCases[] = {
        {0, "0.0 MB"},
        {52'428, "0.0 MB"},
        {52'429, "0.1 MB"},
        {-1'572'864, "-1.5 MB"},
        {1'073'741'823, "1,024.0 MB"},
        {1'073'741'824, "1.0 GB"},
        {5'000'000'000, "4.7 GB"},
        {1'099'511'627'775, "1,024.0 GB"},
        {1'357'413'075'187'138, "1,234.6 TB"},
        {INT64_MIN, "-8,388,608.0 TB"},
    };
    for (const auto& [bytes, text] : kCases)
        EXPECT_EQ(format_bytes(bytes), text) << bytes;
}

TEST(Format, TimesOfThisPlace) {
    // In TZ the sign is turned round: UTC-2 is two hours ahead of UTC, so 07:00:01 UTC shows as
    // 09:00, its seconds dropped.
    setenv("TZ", "UTC-2", 1);
    tzset();
    const std::chrono::system_clock::time_point time(std::chrono::seconds(1'741'330'801));
    EXPECT_EQ(format_time(time, Language::English), "03/07/2025, 09:00");
    EXPECT_EQ(format_time(time, Language::Chinese), "2025/03/07 09:00");
    // No tzset follows here on purpose: the new zone shows only if format_time reads it itself.
    setenv("TZ", "JST-9", 1);  // the user has travelled
    EXPECT_EQ(format_time(time, Language::Chinese), "2025/03/07 16:00");
}

TEST(Format, JoinsLinesThatWereBroken) {
    // Has 60 characters, above the 55 from which a line counts as full.
    const std::string full = "This line is as long as they are on a page of eighty letters";
    for (const char* next : {"and goes on", "2 of it", "Copyright Holder(s)", "02110-1301 USA",
                             "met:", "etc. and so on"})
        EXPECT_EQ(join_lines(full + "\n" + next), full + " " + next);
    for (const char* next :
         {"License: curl", "2. Redistributions", "(b) or", "* Redistributions",
          "Copyright 2013 Ada", "1997 Ada Lovelace", "2013-2015, Ada Lovelace", "© Ada Lovelace"})
        EXPECT_EQ(join_lines(full + "\n" + next), full + "\n" + next);
    // The point becomes an empty line. The deeper line joins the full one; “not” stays apart
    // because “deeper” is short.
    EXPECT_EQ(join_lines("  Short\n  .\n" + full + "\n  deeper\n not"),
              "Short\n\n" + full + " deeper\nnot");
}

}  // namespace
}  // namespace torvale
