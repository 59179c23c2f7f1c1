#pragma once

#include <string>

namespace torvale {

struct Credential {
    std::string user;
    std::string password;

    bool operator==(const Credential&) const = default;
};

}  // namespace torvale
