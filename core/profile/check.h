#pragma once

#include <string>

#include "options/profile_target.h"

namespace torvale {

struct CheckReport {
    bool is_good = false;
    std::string json;  // one line: the warnings, or the error
};

// What `-t` prints. Reads the file and touches nothing else.
CheckReport check_profile(const std::string& path, ProfileTarget target = ProfileTarget::Desktop);

}  // namespace torvale
