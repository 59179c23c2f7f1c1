#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "yaml/value.h"

namespace torvale {

// A line of a subscription that gives no node.
struct LinkFault {
    size_t line = 0;  // from 1
    std::string message;
};

struct Subscription {
    YamlSequence nodes;             // as in a profile's `proxies`, with a name of its own each
    std::vector<LinkFault> faults;  // the first hundred
};

// Reads a list of links, one each line, which may be in base64 as a whole. It fails when no line
// gives a node, or when there are more than `kMostNodes`.
Result<Subscription> decode_subscription(std::string_view body);

// The link of an entry of a profile's `proxies`; empty for one that no link can describe.
std::string encode_share_link(const YamlMapping& node);

}  // namespace torvale
