#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "cells/cell.h"

namespace torvale {

enum class Language : uint8_t { English, Chinese };

// The one that the program speaks. Views that show texts follow it.
inline Cell<Language> language;

// Han characters look different in the languages that write with them.
enum class HanForms : uint8_t { Japanese, Korean, Simplified, Traditional };

// To be set before the first text is shown.
inline HanForms han_forms = HanForms::Simplified;

// What the desktop's user reads, as in LANGUAGE: "en:zh_TW". The first one counts most.
std::string session_locales();
HanForms han_forms_of(std::string_view locales);

// Of a locale in any form: "zh_Hans_CN", "en-GB", "zh_CN.UTF-8". None: the program doesn't speak
// it.
std::optional<Language> language_of(std::string_view locale);

Language session_language();  // that the user's desktop speaks, or English

constexpr std::string_view code_of(Language language) {
    return language == Language::Chinese ? "zh" : "en";
}

namespace texts {

// Something that the program says, in both languages. Values stand at the same places in both, as
// `{}`: `texts::server_denied(403)`.
class Text {
  public:
    consteval Text(std::string_view english, std::string_view chinese)
        : english_(english), chinese_(chinese) {
        if (english.empty() || chinese.empty() || values(english) != values(chinese))
            throw std::logic_error("the languages differ");
    }

    std::string_view in(Language wanted) const {
        return wanted == Language::Chinese ? chinese_ : english_;
    }
    std::string operator()() const { return std::string(in(*language)); }

    template <class... Values>
        requires(sizeof...(Values) > 0)
    std::string operator()(const Values&... values) const {
        return fmt::format(fmt::runtime(in(*language)), values...);
    }

    bool operator==(const Text&) const = default;

  private:
    static constexpr size_t values(std::string_view text) {
        size_t count = 0;
        for (size_t at = text.find("{}"); at != text.npos; at = text.find("{}", at + 2))
            ++count;
        return count;
    }

    std::string_view english_;
    std::string_view chinese_;
};

}  // namespace texts

}  // namespace torvale
