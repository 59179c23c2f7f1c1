/*
 * Subscribes to the kernel's route netlink groups and reduces whatever arrives to a yes or no: the
 * contents land in a scratch buffer and are dropped. `next` drains first and waits for readability
 * only if nothing was queued, so a change that came before the call makes it return at once.
 */
#include "platform/network_notices.h"

#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <cerrno>
#include <utility>

namespace torvale {

Result<OwnedFd> open_network_notices() {
    OwnedFd socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, NETLINK_ROUTE));
    sockaddr_nl address{};
    address.nl_family = AF_NETLINK;
    // Bit n - 1 stands for group n. IPv6 rules, group 19, have no RTMGRP_ mask, so bit 18 is
    // shifted into place.
    address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE |
                        RTMGRP_IPV6_ROUTE | RTMGRP_IPV4_RULE | 1 << (RTNLGRP_IPV6_RULE - 1);
    if (!socket || bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
        return fail_errno(errno);
    return socket;
}

bool take_network_notices(int socket) {
    constexpr int kMostAtOnce = 1000;  // they may come as fast as they are read
    uint8_t notices[8192];
    int taken = 0;
    // ENOBUFS means that the queue overflowed and notices were lost, which proves a change as well
    // as a notice does.
    while (taken < kMostAtOnce &&
           (recv(socket, notices, sizeof notices, 0) >= 0 || errno == ENOBUFS))
        ++taken;
    return taken > 0;
}

Result<std::unique_ptr<NetworkNotices>> NetworkNotices::open() {
    return std::unique_ptr<NetworkNotices>(new NetworkNotices(TRY(open_network_notices())));
}

Task<> NetworkNotices::next() {
    while (!take_network_notices(socket_.get()))
        co_await socket_.readable();
}

}  // namespace torvale
