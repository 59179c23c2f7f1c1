/*
 * Checks how texts, the session's language and the choice of Han forms follow from locale names.
 * The first test switches the shared language variable to Chinese and back to English, so that it
 * leaves it as it began; the second sets environment variables, which stay set.
 */
#include "texts/texts.h"

#include <gmock/gmock.h>

namespace torvale {
namespace {

TEST(Texts, FollowTheLanguage) {
    constexpr texts::Text size{"{} of {}", "共{}，已用{}"};
    EXPECT_EQ(texts::cancel(), "Cancel");
    EXPECT_EQ(size(1, "MB"), "1 of MB");
    language = *language_of("zh_Hans_CN");
    EXPECT_EQ(texts::cancel(), "取消");
    EXPECT_EQ(size(1, "MB"), "共1，已用MB");
    language = *language_of("en");
    EXPECT_EQ(texts::cancel(), "Cancel");
    EXPECT_EQ(language_of("zh.UTF-8"), Language::Chinese);
    for (std::string_view other : {"fr_FR.UTF-8", "zhx", ""})
        EXPECT_FALSE(language_of(other)) << other;
}

TEST(Texts, AreInTheLanguageThatOtherProgramsSpeak) {
    // These two outrank LANG, so a value from the machine that runs the test would decide in place
    // of the cases below.
    unsetenv("LC_ALL"), unsetenv("LC_MESSAGES");
    // LANGUAGE lists preferences: in fr:zh_CN:en the unknown fr is passed over. Where LANG is C or
    // empty, the list counts for nothing.
    const struct {
        const char *lang, *preferred;
        Language spoken;
    } kCases[] = {{"zh_CN.UTF-8", "", Language::Chinese},
                  {"en_US.UTF-8", "fr:zh_CN:en", Language::Chinese},
                  {"zh_CN.UTF-8", "en_GB", Language::English},
                  {"C.UTF-8", "zh_CN", Language::English},
                  {"", "zh_CN", Language::English}};
    for (const auto& [lang, preferred, spoken] : kCases) {
        setenv("LANG", lang, 1), setenv("LANGUAGE", preferred, 1);
        EXPECT_EQ(session_language(), spoken) << lang << " " << preferred;
    }
}

TEST(Texts, TellWhoseHanCharactersAreRead) {
    const std::pair<const char*, HanForms> kCases[] = {
        {"en_US.UTF-8:ja_JP", HanForms::Japanese}, {"ko", HanForms::Korean},
        {"zh_HK.UTF-8:ja", HanForms::Traditional}, {"zh-Hant-CN", HanForms::Traditional},
        {"zh_Hans_TW", HanForms::Simplified},      {"C", HanForms::Simplified}};
    for (const auto& [locales, forms] : kCases)
        EXPECT_EQ(han_forms_of(locales), forms) << locales;
}

}  // namespace
}  // namespace torvale
