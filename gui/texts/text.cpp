#include "texts/text.h"

#include <cstdlib>

#include "base/text.h"

namespace torvale {

std::optional<Language> language_of(std::string_view locale) {
    const std::string_view name = locale.substr(0, locale.find_first_of("_-.@"));
    for (const Language known : {Language::English, Language::Chinese})
        if (name == code_of(known)) return known;
    return {};
}

namespace {

std::string_view session_locale() {
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char* locale = std::getenv(name); locale && *locale) return locale;
    return "";
}

}  // namespace

Language session_language() {
    return language_of(session_locale()).value_or(Language::English);
}

HanForms han_forms_of(std::string_view locales) {
    for (const std::string_view locale : Split(locales, ':')) {
        const std::string_view name = locale.substr(0, locale.find_first_of("_-.@"));
        if (name == "ja") return HanForms::Japanese;
        if (name == "ko") return HanForms::Korean;
        if (name != "zh") continue;
        const auto has = [&](std::string_view part) { return locale.find(part) != locale.npos; };
        const bool is_traditional =
            has("Hant") || (!has("Hans") && (has("TW") || has("HK") || has("MO")));
        return is_traditional ? HanForms::Traditional : HanForms::Simplified;
    }
    return HanForms::Simplified;
}

HanForms session_han_forms() {
    const char* more = std::getenv("LANGUAGE");
    return han_forms_of(std::string(session_locale()) + ":" + (more ? more : ""));
}

}  // namespace torvale
