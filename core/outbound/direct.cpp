#include "outbound/direct.h"

#include <utility>

#include "net/dialer.h"

namespace torvale {

DirectOutbound::DirectOutbound() {
    info_.name = std::make_shared<const std::string>("DIRECT");
    info_.kind = OutboundKind::Direct;
}

Task<Result<std::unique_ptr<Stream>>> DirectOutbound::dial_tcp(DialContext context, Address to) {
    const SocketOptions options = context.services->socket_defaults;
    return dial_target(std::move(context), options, info_.ip_version, std::move(to));
}

Task<Result<std::unique_ptr<PacketSession>>> DirectOutbound::open_udp(DialContext context,
                                                                      Address first) {
    const SocketOptions options = context.services->socket_defaults;
    return open_direct_udp(std::move(context), options, info_.ip_version, std::move(first));
}

}  // namespace torvale
