/*
 * Checks the text, the order of the modifiers and which of several entries counts.
 */
#include "main/shortcuts.h"

#include <gtest/gtest.h>

namespace torvale {
namespace {

TEST(Shortcuts, AreWrittenAsOnTheKeys) {
    using enum KeyModifier;
    constexpr uint32_t k = 0x7000e, f1 = 0x7003a;
    // In the second case the later entry wins; in the third, Caps Lock alone doesn't count, so the
    // earlier Win+F1 does.
    const std::pair<std::vector<HotKey>, std::string_view> kCases[] = {
        {{{HotAction::View, k, {Alt, Control}}}, "Ctrl+Alt+K"},
        {{{HotAction::View, f1, {Meta}}, {HotAction::View, k, {Fn, Shift}}}, "Fn+Shift+K"},
        {{{HotAction::View, f1, {Meta}}, {HotAction::View, k, {CapsLock}}}, "Win+F1"},
        {{{HotAction::View, {}, {Control}}, {HotAction::Exit, k, {Control}}}, ""}};
    for (const auto& [keys, text] : kCases)
        EXPECT_EQ(shortcut_of(keys, HotAction::View), text);
}

}  // namespace
}  // namespace torvale
