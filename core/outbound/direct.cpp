#include "outbound/direct.h"

#include <utility>

namespace torvale {

DirectOutbound::DirectOutbound(OutboundKind kind, std::string name, NodeDialSettings settings)
    : settings_(std::move(settings)) {
    settings_.name = info_.name = std::make_shared<const std::string>(std::move(name));
    info_.kind = kind;
    info_.ip_version = settings_.ip_version;
}

Task<Result<std::unique_ptr<Stream>>> DirectOutbound::dial_tcp(DialContext context, Address to) {
    return dial_directly(settings_, std::move(context), std::move(to));
}

Task<Result<std::unique_ptr<PacketSession>>> DirectOutbound::open_udp(DialContext context,
                                                                      Address first) {
    return open_direct_udp(settings_, std::move(context), std::move(first));
}

}  // namespace torvale
