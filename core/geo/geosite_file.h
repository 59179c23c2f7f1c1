#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace torvale {

// A line of a domain list.
struct GeoSiteDomain {
    enum Kind : uint64_t { Keyword, Regex, Domain, Full };  // Domain: with all names below it

    uint64_t kind = Keyword;  // a file may hold others
    std::string value;
    std::vector<std::string> attributes;

    Result<> check_kind() const;
};

// Reads one list, whatever the case of its code, from a file of domain lists, and no more of the
// file than it takes to find it. The errors are those that users see.
Result<std::vector<GeoSiteDomain>> read_geosite_list(int file, std::string_view code);

}  // namespace torvale
