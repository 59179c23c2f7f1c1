#pragma once

#include <string>
#include <vector>

#include "connect/node.h"
#include "json/value.h"

namespace torvale {

// The name of the node in the profile, and so in rules and tests of its delay.
inline constexpr const char* kNodeName = "quillmont";

// The user's choice of what goes where, in the words of a profile. The last rule matches all.
struct Routing {
    json::Value rule_providers{json::Value::Object()};
    std::vector<std::string> rules;

    bool operator==(const Routing&) const = default;
};

struct ProfileRequest {
    NodeInfo node;
    size_t address = 0;  // of the node's
    std::string credential;
    Routing routing;
    std::vector<std::string> direct_hosts;  // reached past the node: the account service
    std::string authority = "";  // PEM: whom to trust about the node, besides the usual ones
};

// The whole profile that the core runs while connected. All of the computer's traffic goes through
// the network device: what is local stays so, the routing decides on the rest.
std::string write_profile(const ProfileRequest& request);

// The profile of a core that waits: no device, no traffic.
std::string write_idle_profile();

}  // namespace torvale
