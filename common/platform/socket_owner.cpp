#include "platform/socket_owner.h"

#include <linux/inet_diag.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cstring>
#include <utility>

#include "base/sockaddr.h"
#include "platform/netlink.h"

namespace torvale {
namespace {

void set_side(__be32 (&address)[4], __be16& port, const SocketAddress& from) {
    const Bytes octets = from.ip.octets();
    std::memcpy(address, octets.data(), octets.size());
    port = htons(from.port);
}

inet_diag_req_v2 question(Network network, uint8_t family) {
    inet_diag_req_v2 asked{};
    asked.sdiag_family = family;
    asked.sdiag_protocol = network == Network::Tcp ? IPPROTO_TCP : IPPROTO_UDP;
    asked.idiag_states = ~(1u << TCP_LISTEN);
    asked.id.idiag_cookie[0] = asked.id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
    return asked;
}

template <class Each>
void ask(const inet_diag_req_v2& asked, uint16_t flags, Each each) {
    // No socket is an error to the kernel, and no answer to us.
    (void)ask_netlink(
        NETLINK_SOCK_DIAG, SOCK_DIAG_BY_FAMILY, flags,
        {reinterpret_cast<const uint8_t*>(&asked), sizeof asked}, [&](const nlmsghdr& message) {
            const auto& found = *static_cast<const inet_diag_msg*>(NLMSG_DATA(&message));
            if (asked.idiag_states >> found.idiag_state & 1) each(found);
        });
}

}  // namespace

std::optional<SocketOwner> find_socket(Network network, const SocketAddress& source,
                                       const SocketAddress& counterpart) {
    auto asked = question(network, source.ip.is_v4() ? AF_INET : AF_INET6);
    set_side(asked.id.idiag_src, asked.id.idiag_sport, source);
    set_side(asked.id.idiag_dst, asked.id.idiag_dport, counterpart);
    // For UDP the kernel takes the ends as they stand in an arriving datagram.
    if (network == Network::Udp) {
        std::swap(asked.id.idiag_src, asked.id.idiag_dst);
        std::swap(asked.id.idiag_sport, asked.id.idiag_dport);
    }
    std::optional<SocketOwner> owner;
    ask(asked, 0,
        [&](const inet_diag_msg& found) { owner = {found.idiag_inode, found.idiag_uid}; });
    return owner;
}

bool is_abandoned(const SocketAddress& source, const SocketAddress& counterpart) {
    const auto owner = find_socket(Network::Tcp, source, counterpart);
    return owner && !owner->inode;
}

SocketOwners list_sockets(Network network) {
    SocketOwners owners;
    for (const uint8_t family : {AF_INET, AF_INET6}) {
        auto asked = question(network, family);
        asked.idiag_states &= ~(1u << TCP_TIME_WAIT | 1u << TCP_SYN_RECV);  // nobody's
        ask(asked, NLM_F_DUMP, [&](const inet_diag_msg& found) {
            const auto* octets = reinterpret_cast<const uint8_t*>(found.id.idiag_src);
            const auto own =
                IpAddress::from_bytes({octets, found.idiag_family == AF_INET ? 4uz : 16uz});
            if (found.idiag_inode)
                owners.try_emplace({own, ntohs(found.id.idiag_sport)}, found.idiag_inode,
                                   found.idiag_uid);
        });
    }
    return owners;
}

std::optional<uid_t> user_beyond(int connection) {
    const auto end = [&](auto ask) {
        sockaddr_storage address{};
        socklen_t size = sizeof address;
        ask(connection, reinterpret_cast<sockaddr*>(&address), &size);
        return from_sockaddr(address);
    };
    const auto peer = end(getpeername), own = end(getsockname);
    const auto socket = peer && own ? find_socket(Network::Tcp, *peer, *own) : std::nullopt;
    return socket && socket->inode ? std::optional(socket->user) : std::nullopt;
}

std::optional<SocketOwner> find_listener(const SocketAddress& address) {
    auto asked = question(Network::Tcp, address.ip.is_v4() ? AF_INET : AF_INET6);
    asked.idiag_states = 1u << TCP_LISTEN;
    set_side(asked.id.idiag_src, asked.id.idiag_sport, address);
    std::optional<SocketOwner> owner;
    ask(asked, 0,
        [&](const inet_diag_msg& found) { owner = {found.idiag_inode, found.idiag_uid}; });
    return owner;
}

}  // namespace torvale
