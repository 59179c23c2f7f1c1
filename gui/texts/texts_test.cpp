#include "texts/texts.h"

#include <gmock/gmock.h>

namespace torvale {
namespace {

TEST(Texts, FollowTheLanguage) {
    constexpr texts::Text size{"{} of {}", "共{}，已用{}"};
    EXPECT_EQ(texts::cancel(), "Cancel");
    EXPECT_EQ(size(1, "MB"), "1 of MB");
    language = language_of("zh_Hans_CN");
    EXPECT_EQ(texts::cancel(), "取消");
    EXPECT_EQ(size(1, "MB"), "共1，已用MB");
    for (std::string_view other : {"fr_FR.UTF-8", "zhx", "", "en"}) {
        language = language_of(other);
        EXPECT_EQ(texts::cancel(), "Cancel") << other;
    }
    EXPECT_EQ(language_of("zh.UTF-8"), Language::Chinese);
}

}  // namespace
}  // namespace torvale
