#include "base/iso_time.h"

#include <gtest/gtest.h>

namespace torvale {
namespace {

TEST(IsoTime, IsReadAsOthersWriteIt) {
    const std::pair<std::string_view, std::string_view> good[] = {
        {"2025-01-02T03:04:05.678Z", "2025-01-02T03:04:05.678000Z"},
        {"2025-01-02t03:04:05,5z", "2025-01-02T03:04:05.500000Z"},
        {"2025-01-02 03:04", "2025-01-02T03:04:00Z"},
        {"2025-01-02T03:04:05+08:00", "2025-01-01T19:04:05Z"},
        {"2024-12-31T23:30:00-0130", "2025-01-01T01:00:00Z"},
        {"1969-12-31T23:59:59.25Z", "1969-12-31T23:59:59.250000Z"},
    };
    for (const auto& [text, same] : good) {
        const auto time = parse_iso_time(text);
        ASSERT_TRUE(time) << text;
        EXPECT_EQ(to_iso_time(*time), same);
    }
    // The first and the last stand for "never", and are beyond what a time point holds.
    for (const std::string_view text :
         {"0001-01-01T00:00:00Z", "", "2025-01-02", "2025-02-29T00:00:00Z", "2025-01-02T24:00:00Z",
          "2025-01-02T03:04:05Zz", "2025-01-02T03:04:05+8", "9999-12-31T23:59:59Z"})
        EXPECT_FALSE(parse_iso_time(text)) << text;
}

}  // namespace
}  // namespace torvale
