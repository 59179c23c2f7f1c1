#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "async/event.h"
#include "async/permits.h"
#include "async/task.h"
#include "base/core_events.h"
#include "dial/tunnel_dialer.h"
#include "ipc/probes.h"
#include "probe/services.h"
#include "probe/web.h"

namespace torvale {

// Finds out for people what the world looks like from where an outbound leaves the network. A probe
// always has an answer; what went wrong stands in it.
class Prober {
  public:
    struct Parts {
        std::weak_ptr<TunnelDialer> tunnel;
        std::function<http::Client::Security()> security;
        std::function<RouteStamp()> stamp;
        std::span<const ProbedService> services = probed_services();
        std::function<bool()> has_profile = [] { return true; };
    };
    explicit Prober(Parts parts) : parts_(parts), web_(parts.tunnel, parts.security) {}

    // The address that others see. Once the way there has changed, a newer call ends older ones.
    Task<ipc::OutboundIp> find_address(ipc::OutboundIpParams params);

    // Which services can be used. A newer call takes over each service that it asks for too.
    Task<ipc::ServiceList> check_services(ipc::ServicesParams params);

  private:
    struct Check;

    Task<ipc::ServiceItem> run(Check check);
    Task<ServiceResult> run_in_turn(const Check* check);

    const Parts parts_;
    ProbeWeb web_;
    Permits permits_{4};
    std::map<uint64_t, Token> searches_;        // for addresses, by the route's epoch
    std::map<std::string_view, Token> checks_;  // the newest of each service
};

}  // namespace torvale
