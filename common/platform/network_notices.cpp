#include "platform/network_notices.h"

#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <cerrno>
#include <utility>

#include "platform/owned_fd.h"

namespace torvale {

Result<std::unique_ptr<NetworkNotices>> NetworkNotices::open() {
    OwnedFd socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, NETLINK_ROUTE));
    sockaddr_nl address{};
    address.nl_family = AF_NETLINK;
    address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE |
                        RTMGRP_IPV6_ROUTE | RTMGRP_IPV4_RULE | 1 << (RTNLGRP_IPV6_RULE - 1);
    if (!socket || bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
        return fail_errno(errno);
    return std::unique_ptr<NetworkNotices>(new NetworkNotices(socket.release()));
}

Task<> NetworkNotices::next() {
    constexpr int kMostAtOnce = 1000;  // they may come as fast as they are read
    for (bool has_changed = false;;) {
        uint8_t notices[8192];
        for (int i = 0; i < kMostAtOnce; ++i) {
            if (recv(socket_.get(), notices, sizeof notices, 0) < 0 && errno != ENOBUFS) break;
            has_changed = true;
        }
        if (has_changed) co_return;
        co_await socket_.readable();
    }
}

}  // namespace torvale
