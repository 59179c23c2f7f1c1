#pragma once

#include <string_view>

#include "base/error.h"

namespace torvale {

// Whether lists of domains may hold this text: a name, of which whole labels may be "*", led by
// "+." (with all names below it) or "." (only those below it) if wanted. The error says
// "invalid domain a..b: label 2 is empty".
Result<void> check_domain_pattern(std::string_view text);

}  // namespace torvale
