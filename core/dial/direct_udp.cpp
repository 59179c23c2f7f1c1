#include "dial/direct_udp.h"

#include <utility>

#include "dial/dial.h"
#include "dial/own_sockets.h"
#include "log/log.h"
#include "net/udp_socket.h"

namespace torvale {

DirectUdp::DirectUdp(std::unique_ptr<PacketSession> socket, DialContext context,
                     const Address& first, IpAddress address)
    : socket_(std::move(socket)),
      context_(std::move(context)),
      family_(address.is_v4() ? IpStrategy::Ipv4 : IpStrategy::Ipv6) {
    if (const DomainAddress* name = first.domain()) addresses_.emplace(name->name, address);
    context_.resolved = nullptr;
    context_.deadline.reset();
    const auto* udp = dynamic_cast<UdpSocket*>(socket_.get());
    if (udp && context_.services->own_sockets)
        held_port_ = context_.services->own_sockets->hold_udp(udp->local_address(), context_.chain);
}

Task<Result<IpAddress>> DirectUdp::address_of(std::string name) {
    if (const auto known = addresses_.find(name); known != addresses_.end())
        co_return known->second;
    const DialPlan plan = CO_TRY(co_await plan_target(context_, family_, DomainAddress{name}));
    addresses_.emplace(std::move(name), plan.first);
    co_return plan.first;
}

Task<Result<>> DirectUdp::send(DatagramBatch batch) {
    std::string failed;  // the rest of a batch for it need not wait for the same answer
    std::erase_if(batch, [&](const Datagram& datagram) {
        const SocketAddress* to = datagram.peer.socket();
        return to && !context_.refuse_own_services(to->ip);
    });
    for (Datagram& datagram : batch) {
        const DomainAddress* name = datagram.peer.domain();
        if (!name || name->name == failed) continue;
        const auto address = co_await address_of(name->name);
        if (address) {
            datagram.peer = SocketAddress{*address, name->port};
        } else {
            failed = name->name;
            log_debug("[UDP] send to {} failed: {}", failed, address.error().text());
        }
    }
    co_return co_await socket_->send(std::move(batch));
}

}  // namespace torvale
