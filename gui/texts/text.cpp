#include "texts/text.h"

#include <cstdlib>

namespace torvale {

Language language_of(std::string_view locale) {
    return locale.substr(0, locale.find_first_of("_-.@")) == "zh" ? Language::Chinese
                                                                  : Language::English;
}

Language session_language() {
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char* locale = std::getenv(name); locale && *locale) return language_of(locale);
    return Language::English;
}

}  // namespace torvale
