#include "options/patterns.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "options/section_reader.h"

namespace torvale {

Pattern compile_pattern(std::string_view pattern) {
    auto compiled = compile_profile_pattern(pattern);
    if (!compiled) throw OptionError(compiled.error().text());
    return std::move(*compiled);
}

void bound_patterns(size_t count) {
    constexpr size_t kMost = 20'000;
    if (count > kMost) throw OptionError(fmt::format("more than {} patterns in filters", kMost));
}

std::vector<Pattern> compile_filter(std::string_view filter) {
    bound_patterns(size_t(std::ranges::count(filter, '`')) + 1);
    std::vector<Pattern> patterns;
    for (std::string_view piece : Split(filter, '`'))
        patterns.push_back(compile_pattern(piece));
    return patterns;
}

}  // namespace torvale
