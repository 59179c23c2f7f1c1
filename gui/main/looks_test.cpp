#include "main/looks.h"

#include <gtest/gtest.h>

namespace torvale {
namespace {

TEST(Looks, MakeTextAsLargeAsItIsWanted) {
    const struct {
        TextScale own;
        double desktop, factor;
    } kCases[] = {{{}, 1, 1},           {{}, 1.25, 1.25},      {{}, 3, 1.4},
                  {{false, 1.2}, 1, 1}, {{true, 1.2}, 2, 1.2}, {{true, 0.1}, 1, 0.8}};
    for (const auto& [own, desktop, factor] : kCases)
        EXPECT_EQ(looks_of({.text_scale = own}, {.text_scale = desktop}).text.factor, factor);
}

TEST(Looks, KeepTheProgramsColoursOverThoseThatAreSet) {
    const ThemeSettings usual{.primary_color = kBrandRed};
    EXPECT_EQ(looks_of(usual, {.accent = 0x3584E4}).theme, Theme());
    EXPECT_EQ(looks_of({}, {.accent = 0x3584E4}).theme.accent, Theme().accent);

    ThemeSettings black = usual;
    black.pure_black = true;
    const Theme theme = looks_of(black, {}).theme;
    EXPECT_EQ(theme.page.dark, 0);
    EXPECT_EQ(theme.page.light, Theme().page.light);
}

}  // namespace
}  // namespace torvale
