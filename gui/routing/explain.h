#pragma once

#include <string>

#include "base/error.h"
#include "routing/profile.h"

namespace torvale {

// What the user knows it by.
std::string name_of(const RoutingProfile& profile);

// A sentence for the user on why a change of the routing failed.
std::string explain_routing(const Error& error);

}  // namespace torvale
