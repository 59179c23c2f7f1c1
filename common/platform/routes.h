#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/clock.h"
#include "base/error.h"

namespace torvale {

struct SystemRoute {
    IpNetwork to;
    std::string interface;
    uint32_t metric = 0;
};

// The system's usual way to everywhere, without what policy rules add. Takes a moment.
Result<std::vector<SystemRoute>> read_routes();

// Tells through which interface packets would leave if some interfaces were not there: those that
// lead back into the core. Answers come from a copy of the system's routes that is renewed after
// 20 seconds or when told. Lives on the main loop.
class OutwardRoutes {
  public:
    void set_excluded(std::vector<std::string> interfaces);
    void invalidate() { routes_.reset(); }

    // Where no route fits, the default interface.
    std::optional<std::string> interface_toward(const IpAddress& ip);

    // Of the default route with the lowest metric.
    std::optional<std::string> default_interface();

  private:
    const std::vector<SystemRoute>& routes();

    std::vector<std::string> excluded_;
    std::optional<std::vector<SystemRoute>> routes_;  // without excluded ones
    Clock::time_point read_;
};

// Of several equally good ones, the first.
const SystemRoute* best_route(const std::vector<SystemRoute>& routes, const IpAddress& to);
const SystemRoute* best_default_route(const std::vector<SystemRoute>& routes);

}  // namespace torvale
