#pragma once

#include <string_view>
#include <vector>

#include "regex/pattern.h"

namespace torvale {

Pattern compile_pattern(std::string_view pattern);  // throws an `OptionError`

// The patterns of a filter, which stand between backticks. A name passes when one of them matches.
std::vector<Pattern> compile_filter(std::string_view filter);

}  // namespace torvale
