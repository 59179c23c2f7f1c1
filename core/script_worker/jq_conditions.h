#pragma once

#include <string>
#include <string_view>

namespace torvale::script_worker {

// The program with "else ." where an "if" has none: authors leave it out, which not every version
// of the library understands.
std::string complete_conditions(std::string_view program);

}  // namespace torvale::script_worker
