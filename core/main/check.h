#pragma once

#include <string>

#include "async/task.h"
#include "options/profile_target.h"

namespace torvale {

struct CheckReport {
    bool is_good = false;
    std::string json;  // one line: the warnings, or the error
};

// What `-t` prints: what the profile's readers say, and what the core would say as it starts, as
// far as that takes neither its home nor the network. Reads the file and touches nothing else.
Task<CheckReport> check_profile(std::string path, ProfileTarget target = ProfileTarget::Desktop);

}  // namespace torvale
