#include "texts/text.h"

namespace torvale {

Language language_of(std::string_view locale) {
    return locale.substr(0, locale.find_first_of("_-.@")) == "zh" ? Language::Chinese
                                                                  : Language::English;
}

}  // namespace torvale
