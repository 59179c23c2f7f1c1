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

TEST(Looks, TakeTheFontThatIsSetWhereTheMachineHasIt) {
    EXPECT_TRUE(looks_of({.font_family = "DejaVu Sans"}, {}).font.family);
    EXPECT_FALSE(looks_of({.font_family = "Segoe UI of old"}, {}).font.family);
    EXPECT_FALSE(looks_of({}, {}).font.family);
}

TEST(Looks, KeepTheProgramsColoursOverThoseThatAreSet) {
    const ThemeSettings usual{.primary_color = kBrandRed};
    EXPECT_EQ(looks_of(usual, {.accent = 0x3584E4}).theme, Theme());
    EXPECT_EQ(looks_of({}, {.accent = 0x3584E4}).theme.accent, Theme().accent);

    // What is seen of them: the icons of rows and the lens on glass.
    const Looks red = looks_of(usual, {});
    const std::pair<ThemeSettings, Appearance> kOthers[] = {
        {{.primary_color = 0x34C759}, {}},
        {{.primary_color = kBrandRed, .color_style = ColorStyle::Monochrome}, {}},
        {{}, {.accent = 0x3584E4}}};
    for (const auto& [settings, desktop] : kOthers) {
        const Looks other = looks_of(settings, desktop);
        EXPECT_NE(other.icons.fills, red.icons.fills);
        EXPECT_NE(other.theme.lens_on_glass, red.theme.lens_on_glass);
    }

    ThemeSettings black = usual;
    black.pure_black = true;
    const Theme theme = looks_of(black, {}).theme;
    EXPECT_EQ(theme.page.dark, 0);
    EXPECT_EQ(theme.page.light, Theme().page.light);
}

}  // namespace
}  // namespace torvale
