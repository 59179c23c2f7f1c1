#include "connect/network_watch.h"

#include <optional>
#include <utility>

#include "ipc/connections.h"
#include "log/log.h"
#include "platform/uplink_watch.h"

namespace torvale {

Task<> follow_network(Connection* connection, Tunnel* tunnel, std::shared_ptr<Core> core) {
    const auto watch = UplinkWatch::open();
    if (!watch) {
        log_warning("changes of the network go unnoticed: {}", watch.error().text());
        co_return;
    }
    std::optional<Uplink> last;
    for (;;) {
        const Uplink uplink = co_await (*watch)->next();
        const auto before = std::exchange(last, uplink);
        connection->set_online(!uplink.interface.empty());
        if (!before || uplink.interface.empty()) continue;
        log_info("the network has changed");
        if (!before->interface.empty()) tunnel->report(TunnelTrouble::NetworkChanged);
        if (!core->session()) continue;
        if (const auto told = co_await core->call<ipc::NetworkUpdate>({.interface_changed = true});
            !told)
            log_warning("network.update: {}", told.error().text());
    }
}

}  // namespace torvale
