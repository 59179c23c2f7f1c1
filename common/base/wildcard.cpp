#include "base/wildcard.h"

#include "base/text.h"

namespace torvale {

bool wildcard_match(std::string_view pattern, std::string_view text, TextCase text_case) {
    constexpr size_t kNone = std::string_view::npos;
    size_t p = 0, t = 0;
    size_t star = kNone;  // the last * met, and where the text that it stands for ends
    size_t star_end = 0;
    while (t < text.size()) {
        const char c = text_case == TextCase::FoldText ? to_lower(text[t]) : text[t];
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            star_end = t;
        } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == c)) {
            p++;
            t++;
        } else if (star != kNone) {
            p = star + 1;
            t = ++star_end;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', p) == kNone;
}

}  // namespace torvale
