#include "base/random.h"

#include <gtest/gtest.h>

namespace torvale {
namespace {

TEST(Random, GivesEveryNumberAsOften) {
    EXPECT_EQ(random_below(1), 0u);
    int counts[3] = {};
    for (int i = 0; i < 30000; ++i)
        ++counts[random_below(3)];
    for (int count : counts)
        EXPECT_NEAR(count, 10000, 600);  // over seven standard deviations
}

}  // namespace
}  // namespace torvale
