#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace torvale {

// What a compact rule-set file holds, as text: one domain pattern or network a line, sorted, and
// networks as few as cover the same addresses. A small file can stand for a huge text, so that is
// bounded.
Result<std::string> dump_rule_set(std::string_view file);

}  // namespace torvale
