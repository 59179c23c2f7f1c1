#include "kit/theme/themes.h"

#include <gtest/gtest.h>

namespace torvale {
namespace {

TEST(Themes, GiveTheProgramItsOwnLookFromItsOwnColours) {
    Theme theme = themed(branded(seeded_scheme(0xCE2026)));
    const Theme own;
    theme.accent.dark = own.accent.dark;  // brighter where it's read on something dark
    theme.selected.dark = own.selected.dark;
    EXPECT_EQ(theme, own);
}

}  // namespace
}  // namespace torvale
