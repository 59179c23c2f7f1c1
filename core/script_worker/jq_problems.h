#pragma once

#include <string>
#include <vector>

namespace torvale::script_worker {

// What is wrong with a program, in one line, from what jq has said about it.
std::string explain_jq(const std::string& program, const std::vector<std::string>& problems);

}  // namespace torvale::script_worker
