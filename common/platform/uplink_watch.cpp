#include "platform/uplink_watch.h"

#include <chrono>

#include "async/runtime.h"
#include "platform/machine.h"
#include "platform/routes.h"

namespace torvale {
namespace {

constexpr auto kPause = std::chrono::milliseconds(200);  // changes seldom come alone

Uplink read_uplink() {
    const auto routes = read_routes();
    const SystemRoute* way = routes ? best_default_route(*routes) : nullptr;
    if (!way) return {};
    Uplink uplink{.interface = way->interface, .addresses = {}};
    for (const InterfaceAddress& address : interface_addresses())
        if (address.interface == way->interface && address.ip.is_v4())
            uplink.addresses.push_back(address.ip);
    return uplink;
}

}  // namespace

Result<std::unique_ptr<UplinkWatch>> UplinkWatch::open() {
    return std::unique_ptr<UplinkWatch>(new UplinkWatch(TRY(NetworkNotices::open())));
}

Task<Uplink> UplinkWatch::next() {
    for (;;) {
        if (last_) {
            co_await notices_->next();
            co_await sleep(kPause);
        }
        Uplink uplink = co_await run_blocking(read_uplink);
        if (last_ == uplink) continue;
        last_ = uplink;
        co_return uplink;
    }
}

}  // namespace torvale
