#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "regex/pattern.h"

namespace torvale {

Pattern compile_pattern(std::string_view pattern);  // throws an `OptionError`

// Each pattern takes some kilobytes, and a short profile can have millions in its filters. Throws
// an `OptionError` when those of all its groups, or of all its providers, are too many.
void bound_patterns(size_t count);

// The patterns of a filter, which stand between backticks. A name passes when one of them matches.
std::vector<Pattern> compile_filter(std::string_view filter);

}  // namespace torvale
