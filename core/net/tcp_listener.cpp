#include "net/tcp_listener.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>
#include <system_error>

#include "base/sockaddr.h"
#include "net/socket_address.h"
#include "net/system_sockets.h"
#include "platform/redirection.h"

namespace torvale {
namespace {

// What accept reports of a connection that broke before it was taken.
bool is_of_one_connection(int code) {
    switch (code) {
        case ECONNABORTED:
        case EINTR:
        case EPERM:
        case EPROTO:
        case ENETDOWN:
        case ENETUNREACH:
        case EHOSTUNREACH:
        case ETIMEDOUT:
            return true;
        default:
            return false;
    }
}

}  // namespace

Result<std::unique_ptr<TcpListener>> TcpListener::open(SocketAddress address,
                                                       ListenOptions options) {
    sockaddr_storage own{};
    const socklen_t size = to_sockaddr(address, own);
    const int fd = socket(own.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0) return fail_errno(errno);
    auto listener = std::make_unique<TcpListener>(fd);
    const int on = 1, off = 0;
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);  // for what is accepted
    if (options.ipv4_too) setsockopt(fd, SOL_IPV6, IPV6_V6ONLY, &off, sizeof off);
    if (options.any_address) TRY(accept_for_any_address(fd));
    const unsigned stall = std::chrono::milliseconds(options.longest_stall).count();
    if (stall) setsockopt(fd, IPPROTO_TCP, TCP_USER_TIMEOUT, &stall, sizeof stall);
    TRY(set_keep_alive(fd, {}));  // clients may vanish while nobody writes to them
    if (bind(fd, reinterpret_cast<sockaddr*>(&own), size) != 0 || listen(fd, SOMAXCONN) != 0)
        return fail_errno(errno);
    if (!options.any_address && !address.ip.is_unspecified())
        listener->local_ = listener->address();
    return listener;
}

SocketAddress TcpListener::address() const {
    return *local_address_of(fd_.get());
}

Result<> TcpListener::set(const SocketOptions& options) {
    if (options.short_queue) TRY(shorten_queue(fd_.get()));
    return set_keep_alive(fd_.get(), options);
}

Task<Result<std::unique_ptr<TcpStream>>> TcpListener::accept() {
    for (;;) {
        sockaddr_storage peer{};
        socklen_t size = sizeof peer;
        const int fd = accept4(fd_.get(), reinterpret_cast<sockaddr*>(&peer), &size,
                               SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (fd >= 0) {
            try {
                co_return std::make_unique<TcpStream>(fd, from_sockaddr(peer), local_);
            } catch (const std::system_error& e) {  // the loop can't watch one more
                co_return fail_errno(e.code().value());
            }
        }
        if (errno == EAGAIN)
            co_await fd_.readable();
        else if (!is_of_one_connection(errno))
            co_return fail_errno(errno);
    }
}

}  // namespace torvale
