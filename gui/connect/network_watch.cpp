#include "connect/network_watch.h"

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "async/runtime.h"
#include "ipc/connections.h"
#include "log/log.h"
#include "platform/machine.h"
#include "platform/network_notices.h"
#include "platform/routes.h"

namespace torvale {
namespace {

constexpr auto kPause = std::chrono::milliseconds(200);  // changes seldom come alone

// How the computer reaches others without this program, whose routes stand elsewhere.
struct Uplink {
    std::string interface;  // empty: not at all
    std::vector<IpAddress> addresses;

    bool operator==(const Uplink&) const = default;

    static Uplink now() {
        const auto routes = read_routes();
        const SystemRoute* way = routes ? best_default_route(*routes) : nullptr;
        if (!way) return {};
        Uplink uplink{.interface = way->interface, .addresses = {}};
        for (const InterfaceAddress& address : interface_addresses())
            // Those of IPv6 change by themselves every day.
            if (address.interface == way->interface && address.ip.is_v4())
                uplink.addresses.push_back(address.ip);
        return uplink;
    }
};

}  // namespace

Task<> follow_network(Connection* connection, Tunnel* tunnel, std::shared_ptr<Core> core) {
    const auto notices = NetworkNotices::open();
    if (!notices) {
        log_warning("changes of the network go unnoticed: {}", notices.error().text());
        co_return;
    }
    std::optional<Uplink> last;
    for (;; co_await (*notices)->next(), co_await sleep(kPause)) {
        const Uplink uplink = co_await run_blocking(Uplink::now);
        const auto before = std::exchange(last, uplink);
        connection->set_online(!uplink.interface.empty());
        if (!before || uplink == *before || uplink.interface.empty()) continue;
        log_info("the network has changed");
        if (!before->interface.empty()) tunnel->report(TunnelTrouble::NetworkChanged);
        if (!core->session()) continue;
        if (const auto told = co_await core->call<ipc::NetworkUpdate>({.interface_changed = true});
            !told)
            log_warning("network.update: {}", told.error().text());
    }
}

}  // namespace torvale
