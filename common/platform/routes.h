#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "base/error.h"

namespace torvale {

struct SystemRoute {
    IpNetwork to;
    std::string interface;
    uint32_t metric = 0;
};

// The system's usual way to everywhere, without what policy rules add. Takes a moment.
Result<std::vector<SystemRoute>> read_routes();

// Whether packets to the address stay on this machine, for itself. Nothing: the system doesn't say.
std::optional<bool> is_routed_here(const IpAddress& ip);

// Through which interface packets with this mark leave now, by all that the system knows. Empty:
// they stay on this machine, or there is no way.
std::string present_interface_toward(const IpAddress& ip, uint32_t mark);

// Through which interface packets would leave if `own`, which leads back into the core, were not
// there. Where no route fits, the default interface. Empty: there is none. Takes a moment.
std::string interface_toward(const IpAddress& ip, std::string_view own);

// Of several equally good ones, the first.
const SystemRoute* best_route(const std::vector<SystemRoute>& routes, const IpAddress& to);
const SystemRoute* best_default_route(const std::vector<SystemRoute>& routes);

}  // namespace torvale
