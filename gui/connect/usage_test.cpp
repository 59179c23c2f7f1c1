/*
 * Checks the charging, the remainder and the notice together on a table of single charges, and
 * then the reading of allowances from complete and incomplete JSON.
 */
#include "connect/usage.h"

#include <gmock/gmock.h>

#include "json/json.h"

namespace torvale {
namespace {

constexpr NodeTier kFree = NodeTier::Free, kVip = NodeTier::Vip;

TEST(Usage, ChargesTheFreeAllowanceFirst) {
    const Allowance allowance{.free = 100, .vip = 50};
    const struct {
        NodeTier tier;
        std::string rate;
        uint64_t bytes;
        // What should be left afterwards, not what was used. In the last row 40 bytes at rate 0.5
        // take 20 of the 50 VIP bytes and leave free at 100.
        int64_t free, vip;
        TrafficNotice notice;
    } kCases[] = {
        {kFree, "1", 60, 40, 50, TrafficNotice::None},
        {kFree, "1", 100, 0, 50, TrafficNotice::UsingVip},
        {kFree, "2", 60, 0, 30, TrafficNotice::UsingVip},
        {kFree, "0", 500, 100, 50, TrafficNotice::None},
        {kFree, "1", 500, 0, 0, TrafficNotice::UsingVip},
        {kVip, "0.5", 40, 100, 30, TrafficNotice::None},
    };
    for (const auto& test : kCases) {
        const NodeInfo node{.rate = test.rate, .tier = test.tier};
        // New for each row, so that the charges don't add up.
        Usage usage;
        usage.charge(test.bytes, node, allowance);
        EXPECT_EQ(usage.left_of(allowance).free, test.free) << test.rate << " " << test.bytes;
        EXPECT_EQ(usage.left_of(allowance).vip, test.vip) << test.rate << " " << test.bytes;
        EXPECT_EQ(find_notice(&node, usage, allowance), test.notice) << test.bytes;
    }
    // A debt is told even when no connection is up.
    EXPECT_EQ(find_notice(nullptr, {}, {.vip_debt = 1}), TrafficNotice::Debt);
}

TEST(Allowance, NeedsBothHalves) {
    auto read = [](std::string_view text) {
        return Allowance::read(json::read<json::Value>(text).value());
    };
    // More used than allowed leaves 0. The absent resets_at becomes an empty string, which equals
    // the default in the expected value.
    EXPECT_EQ(read(R"({"traffic": {"free": {"daily_bytes": 10, "used_bytes": 12},
                                   "vip": {"available_bytes": 5, "debt_bytes": 0}}})"),
              (Allowance{.free = 0, .vip = 5}));
    EXPECT_FALSE(read(R"({"traffic": {"free": {"daily_bytes": 10, "used_bytes": 12}}})"));
    EXPECT_FALSE(read(R"({"traffic": 5})"));
}

}  // namespace
}  // namespace torvale
