#pragma once

#include "toolkit/view/view.h"

namespace torvale {

enum class Language { english, chinese };  // offered to the whole window

// Each text stands where it is used, in both languages.
inline const char* say(const char* english, const char* chinese) {
    return above<Language>() == Language::chinese ? chinese : english;
}

}  // namespace torvale
