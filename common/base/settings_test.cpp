#include <gtest/gtest.h>

#include "base/byte_budget.h"
#include "base/setting_words.h"
#include "base/value_range.h"

namespace torvale {
namespace {

TEST(SettingWords, AreReadInAnyCaseAndWrittenBack) {
    EXPECT_EQ(parse_log_level("WARNING"), LogLevel::Warning);
    EXPECT_FALSE(parse_log_level("warn"));
    EXPECT_EQ(word_of(*parse_log_level("Silent")), "silent");
    EXPECT_EQ(word_of(*parse_tunnel_mode("direct")), "direct");
    EXPECT_EQ(word_of(*parse_find_process_mode("off")), "off");
}

TEST(ValueRange, IsReadFromText) {
    const ValueRange fallback = {10, 20};
    EXPECT_EQ(parse_value_range(" \u3000", fallback), fallback);
    EXPECT_EQ(parse_value_range(" 5 ", fallback), (ValueRange{5, 5}));
    EXPECT_EQ(parse_value_range("+1 - +2", fallback), (ValueRange{1, 2}));
    EXPECT_EQ(parse_value_range(" 7-3", fallback).error().text(), "invalid range:  7-3");
    for (const char* wrong : {"-3", "3-", "1-2-3", "18446744073709551616", "+", "a"})
        EXPECT_FALSE(parse_value_range(wrong, fallback)) << wrong;
}

TEST(ByteBudget, EndsAtItsLimit) {
    ByteBudget budget(10);
    EXPECT_TRUE(budget.spend(7));
    const Error error = budget.spend(4).error();
    ASSERT_TRUE(error.find<BudgetExceeded>());
    EXPECT_EQ(error.find<BudgetExceeded>()->attempted, 11u);
    EXPECT_EQ(error.text(), "length limit exceeded (limit 10 bytes)");
    EXPECT_EQ(budget.spend(UINT64_MAX).error().find<BudgetExceeded>()->attempted, UINT64_MAX);
    EXPECT_TRUE(budget.spend(3));
    EXPECT_EQ(budget.left(), 0u);
}

}  // namespace
}  // namespace torvale
