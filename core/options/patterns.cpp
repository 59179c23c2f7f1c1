#include "options/patterns.h"

#include <utility>

#include "base/text.h"
#include "options/section_reader.h"

namespace torvale {

Pattern compile_pattern(std::string_view pattern) {
    auto compiled = compile_profile_pattern(pattern);
    if (!compiled) throw OptionError(compiled.error().text());
    return std::move(*compiled);
}

std::vector<Pattern> compile_filter(std::string_view filter) {
    std::vector<Pattern> patterns;
    for (std::string_view piece : Split(filter, '`'))
        patterns.push_back(compile_pattern(piece));
    return patterns;
}

}  // namespace torvale
