#pragma once

#include <map>
#include <string>

#include "geo/geo_databases.h"
#include "options/profile_target.h"
#include "profile/profile.h"

namespace torvale {

struct CheckReport {
    bool is_good = false;
    std::string json;  // one line: the warnings, or the error
};

// What `-t` prints. Reads the file and touches nothing else. `usual_home`: where the desktop's
// core would keep its files.
CheckReport check_profile(const std::string& path, ProfileTarget target = ProfileTarget::Desktop,
                          const std::string& usual_home = "");

// The databases that a profile's rules look into, each with the first of these rules.
std::map<GeoKind, std::string> needed_databases(const Profile& profile);

}  // namespace torvale
