#include "toolkit/canvas/text.h"

#include <gtest/gtest.h>

#include "toolkit/canvas/line.h"

namespace torvale {
namespace {

constexpr TextStyle kStyle{20, 24};

TEST(Text, JoinsEmojiAndFlagsToOneColouredPicture) {
    const double one = line_of("👩", kStyle).width;
    for (const char* text : {"👨‍👩‍👧", "🇩🇪", "👍🏽", "❤️"}) {
        const Line& line = line_of(text, kStyle);
        EXPECT_DOUBLE_EQ(line.width, one) << text;
        EXPECT_TRUE(line.ink.isEmpty() && line.emoji.size() > 0) << text;
    }
}

TEST(Text, FindsLettersThatTheFirstFontLacks) {
    EXPECT_EQ(text_width("汉字", kStyle), 40);
    EXPECT_FALSE(line_of("שלום", kStyle).ink.isEmpty());
}

TEST(Text, RunsLeftwardWhereTheScriptDoes) {
    const auto start = [](const char* text) { return line_of(text, kStyle).ink.elementAt(0); };
    EXPECT_EQ(start("אב"), start("ב"));
    EXPECT_EQ(start("A אב"), start("A"));
}

TEST(Text, CutsBetweenVisibleCharacters) {
    const double family = line_of("👨‍👩‍👧", kStyle).width,
                 dots = line_of("…", kStyle).width;
    const Line& line = line_within(
        family * 2.5 + dots,
        "👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧", kStyle);
    EXPECT_DOUBLE_EQ(line.width, family * 2 + dots);
    EXPECT_EQ(&line_within(1000, "short", kStyle), &line_of("short", kStyle));
    EXPECT_DOUBLE_EQ(line_within(1, "long", kStyle).width, dots);
}

TEST(Text, KeepsTabularFiguresInTheirColumns) {
    EXPECT_NE(text_width("111", kStyle), text_width("888", kStyle));
    EXPECT_EQ(text_width("111", kStyle.figures()), text_width("888", kStyle.figures()));
}

}  // namespace
}  // namespace torvale
