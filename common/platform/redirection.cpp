/*
 * Sets up sockets for traffic that was addressed elsewhere and recovers where it was going. The
 * first two functions set options on a socket, the last asks about a connection. All three allow
 * for IPv6 sockets that carry IPv4 traffic or need options of their own.
 */
#include "platform/redirection.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>

#include "base/sockaddr.h"

namespace torvale {
namespace {

constexpr int kOriginalDestination = 80;  // the same for IPv4 and IPv6

bool is_ipv6(int socket) {
    // Stays IPv4 if the system doesn't answer.
    int domain = AF_INET;
    socklen_t size = sizeof domain;
    getsockopt(socket, SOL_SOCKET, SO_DOMAIN, &domain, &size);
    return domain == AF_INET6;
}

}  // namespace

Result<> accept_for_any_address(int socket) {
    const int on = 1;
    const int done = is_ipv6(socket)
                         ? setsockopt(socket, SOL_IPV6, IPV6_TRANSPARENT, &on, sizeof on)
                         : setsockopt(socket, SOL_IP, IP_TRANSPARENT, &on, sizeof on);
    if (done != 0) return fail_errno(errno);
    return {};
}

void report_destinations(int socket) {
    const int on = 1;
    setsockopt(socket, SOL_IP, IP_RECVORIGDSTADDR, &on, sizeof on);
    // In addition to the IPv4 option, since an IPv6 socket may receive datagrams of both kinds.
    if (is_ipv6(socket)) setsockopt(socket, SOL_IPV6, IPV6_RECVORIGDSTADDR, &on, sizeof on);
}

Result<SocketAddress> original_destination(int socket) {
    // An IPv6 socket may carry an IPv4 connection, which only the IPv4 table knows.
    for (const int level : {SOL_IP, SOL_IPV6}) {
        sockaddr_storage address{};
        socklen_t size = sizeof address;
        if (getsockopt(socket, level, kOriginalDestination, &address, &size) == 0)
            if (const auto destination = from_sockaddr(address)) return *destination;
    }
    return fail_errno(errno);
}

}  // namespace torvale
