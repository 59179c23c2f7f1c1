#include "net/tcp_listener.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

#include "base/sockaddr.h"
#include "net/socket_address.h"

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

Result<std::unique_ptr<TcpListener>> TcpListener::open(SocketAddress address) {
    sockaddr_storage own{};
    const socklen_t size = to_sockaddr(address, own);
    const int fd = socket(own.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0) return fail_errno(errno);
    const int on = 1;
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (bind(fd, reinterpret_cast<sockaddr*>(&own), size) != 0 || listen(fd, SOMAXCONN) != 0) {
        const int code = errno;
        close(fd);
        return fail_errno(code);
    }
    return std::make_unique<TcpListener>(fd);
}

SocketAddress TcpListener::address() const {
    return *local_address_of(fd_.get());
}

Task<Result<std::unique_ptr<TcpStream>>> TcpListener::accept() {
    for (;;) {
        const int fd = accept4(fd_.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (fd >= 0) co_return std::make_unique<TcpStream>(fd);
        if (errno == EAGAIN)
            co_await fd_.readable();
        else if (!is_of_one_connection(errno))
            co_return fail_errno(errno);
    }
}

}  // namespace torvale
