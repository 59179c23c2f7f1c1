#include "proxy/anytls/padding.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace torvale::anytls {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::Ge;
using ::testing::IsEmpty;
using ::testing::Lt;

std::vector<size_t> sizes_of(const std::vector<std::vector<uint8_t>>& records) {
    std::vector<size_t> sizes;
    for (const auto& record : records)
        sizes.push_back(record.size());
    return sizes;
}

TEST(PaddingScheme, CutsAndFillsTheFirstWrites) {
    const auto scheme = PaddingScheme::parse(PaddingScheme::kDefault);
    ASSERT_TRUE(scheme);
    EXPECT_TRUE(scheme->covers(7));
    EXPECT_FALSE(scheme->covers(8));
    const auto between = [](size_t low, size_t high) { return AllOf(Ge(low), Lt(high)); };
    const auto cut = [&](uint32_t write, size_t size) {
        return sizes_of(scheme->cut(write, std::vector<uint8_t>(size, 'x')));
    };
    EXPECT_THAT(scheme->sizes(0), ElementsAre(30));
    EXPECT_THAT(cut(1, 50), ElementsAre(between(93, 400)));
    EXPECT_THAT(cut(2, 50), ElementsAre(between(393, 500)));
    EXPECT_THAT(cut(2, 5000), ElementsAre(between(400, 500), between(500, 1000), between(500, 1000),
                                          between(500, 1000), between(500, 1000), Ge(500)));
    EXPECT_THAT(cut(3, 7), ElementsAre(7, between(507, 1007)));
    EXPECT_THAT(cut(9, 70), ElementsAre(70));
}

TEST(PaddingScheme, TakesWhatMakesSenseAndNoMoreThanAWriteCanBear) {
    const auto parses = [](std::string_view stop) {
        return PaddingScheme::parse("stop=" + std::string(stop)) != nullptr;
    };
    for (const char* good : {"8", "+8", "-1", "8\n", "x\nstop=8"})
        EXPECT_TRUE(parses(good)) << good;
    for (const char* bad : {"", "+", "8x", "8\r", "99999999999999999999", "8\nstop=x"})
        EXPECT_FALSE(parses(bad)) << bad;
    const auto sizes = [](const std::string& line) {
        return PaddingScheme::parse("stop=8\n2=1-1\n2=" + line)->sizes(2);
    };
    EXPECT_THAT(sizes("c,10-10,c"), ElementsAre(0, 10, 0));
    EXPECT_THAT(sizes("5-5-5,0-5,x-5,5,-5-5,,7-7"), ElementsAre(7));
    EXPECT_THAT(sizes("9000000000-9000000000,60000-60000"), ElementsAre(0xffff));
    EXPECT_THAT(sizes("60000-60000,60000-60000,1-1"), ElementsAre(60000));
    EXPECT_THAT(sizes(""), IsEmpty());
}

}  // namespace
}  // namespace torvale::anytls
