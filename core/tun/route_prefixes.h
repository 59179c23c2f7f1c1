#pragma once

#include <vector>

#include "base/address.h"

namespace torvale {

// What of one family goes into the device: what the first list names, or everything when it names
// nothing of that family, less the second one. Sorted, and as few networks as can be.
std::vector<IpNetwork> route_prefixes(IpAddress::Family family,
                                      const std::vector<IpNetwork>& include,
                                      const std::vector<IpNetwork>& exclude);

}  // namespace torvale
