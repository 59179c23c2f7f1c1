/*
 * Finds out from the environment which languages the user reads, and derives from it the program's
 * language and the shapes of Han characters. session_locales builds a list in order of preference,
 * separated by colons; the others take the first entry that they know.
 */
#include "texts/text.h"

#include <cstdlib>

#include "base/text.h"

namespace torvale {

std::optional<Language> language_of(std::string_view locale) {
    // Cuts at the first separator, so “zh_Hans_CN” and “zh-TW” both give “zh”. Case matters: “EN”
    // isn't known.
    const std::string_view name = locale.substr(0, locale.find_first_of("_-.@"));
    for (const Language known : {Language::English, Language::Chinese})
        if (name == code_of(known)) return known;
    return {};
}

std::string session_locales() {
    std::string locale;
    for (const char* name : {"LANG", "LC_MESSAGES", "LC_ALL"})  // the last one wins
        if (const char* value = std::getenv(name); value && *value) locale = value;
    const char* preferred = std::getenv("LANGUAGE");
    const std::string name = locale.substr(0, locale.find('.'));
    // LANGUAGE counts only beside a real locale; with none, C or POSIX it is ignored, as gettext
    // does.
    if (!preferred || name.empty() || name == "C" || name == "POSIX") return locale;
    return std::string(preferred) + ":" + locale;
}

Language session_language() {
    // Kept in a variable because the parts are views into it.
    const std::string locales = session_locales();
    for (const std::string_view locale : Split(locales, ':'))
        if (const auto known = language_of(locale)) return *known;
    return Language::English;
}

HanForms han_forms_of(std::string_view locales) {
    // Languages without Han characters are passed over: “en:ja” gives Japanese.
    for (const std::string_view locale : Split(locales, ':')) {
        const std::string_view name = locale.substr(0, locale.find_first_of("_-.@"));
        if (name == "ja") return HanForms::Japanese;
        if (name == "ko") return HanForms::Korean;
        if (name != "zh") continue;
        const auto has = [&](std::string_view part) { return locale.find(part) != locale.npos; };
        // A named script outweighs the region: “zh_Hans_HK” is simplified, “zh_HK” traditional.
        const bool is_traditional =
            has("Hant") || (!has("Hans") && (has("TW") || has("HK") || has("MO")));
        return is_traditional ? HanForms::Traditional : HanForms::Simplified;
    }
    return HanForms::Simplified;
}

}  // namespace torvale
