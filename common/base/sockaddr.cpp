#include "base/sockaddr.h"

#include <netinet/in.h>

#include <algorithm>
#include <cstring>

namespace torvale {

socklen_t to_sockaddr(const SocketAddress& address, sockaddr_storage& out, int socket_family) {
    if (address.ip.is_v4() && socket_family != AF_INET6) {
        sockaddr_in v4{};
        v4.sin_family = AF_INET;
        v4.sin_port = htons(address.port);
        std::memcpy(&v4.sin_addr, address.ip.bytes.data(), 4);
        std::memcpy(&out, &v4, sizeof v4);
        return sizeof v4;
    }
    sockaddr_in6 v6{};
    v6.sin6_family = AF_INET6;
    v6.sin6_port = htons(address.port);
    v6.sin6_scope_id = address.scope_id;
    Bytes octets = address.ip.octets();
    std::ranges::copy(octets, v6.sin6_addr.s6_addr + 16 - octets.size());
    if (address.ip.is_v4()) v6.sin6_addr.s6_addr[10] = v6.sin6_addr.s6_addr[11] = 0xff;
    std::memcpy(&out, &v6, sizeof v6);
    return sizeof v6;
}

std::optional<SocketAddress> from_sockaddr(const sockaddr_storage& from) {
    if (from.ss_family == AF_INET) {
        sockaddr_in v4;
        std::memcpy(&v4, &from, sizeof v4);
        uint8_t octets[4];
        std::memcpy(octets, &v4.sin_addr, sizeof octets);
        return SocketAddress{IpAddress::from_bytes(octets), ntohs(v4.sin_port)};
    }
    if (from.ss_family == AF_INET6) {
        sockaddr_in6 v6;
        std::memcpy(&v6, &from, sizeof v6);
        return SocketAddress{IpAddress::from_bytes(v6.sin6_addr.s6_addr), ntohs(v6.sin6_port),
                             v6.sin6_scope_id};
    }
    return {};
}

}  // namespace torvale
