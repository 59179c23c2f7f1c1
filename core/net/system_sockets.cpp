#include "net/system_sockets.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>

#include "base/sockaddr.h"
#include "net/tcp_stream.h"
#include "net/udp_socket.h"

namespace torvale {
namespace {

Result<> set_option(int fd, int level, int name, int value) {
    if (setsockopt(fd, level, name, &value, sizeof value) != 0) return fail_errno(errno);
    return {};
}

}  // namespace

Task<Result<std::unique_ptr<Stream>>> SystemSockets::connect_tcp(SocketAddress to,
                                                                 SocketOptions options) {
    sockaddr_storage peer{};
    const socklen_t size = to_sockaddr(to, peer);
    const int fd = socket(peer.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0) co_return fail_errno(errno);
    auto stream = std::make_unique<TcpStream>(fd);
    CO_TRY(hold(fd, to.ip, options));
    if (connect(fd, reinterpret_cast<sockaddr*>(&peer), size) != 0 && errno != EINPROGRESS)
        co_return fail_errno(errno);
    CO_TRY(co_await stream->connected());
    co_return stream;
}

Result<std::unique_ptr<PacketSession>> SystemSockets::open_udp(IpAddress toward, SocketOptions) {
    return UdpSocket::open({IpAddress{.family = toward.family}, 0});
}

Result<> SystemSockets::hold(int fd, std::optional<IpAddress>, const SocketOptions& options) {
    if (!options.keep_alive) return {};
    TRY(set_option(fd, SOL_SOCKET, SO_KEEPALIVE, 1));
    TRY(set_option(fd, IPPROTO_TCP, TCP_KEEPIDLE, int(options.keep_alive_idle.count())));
    return set_option(fd, IPPROTO_TCP, TCP_KEEPINTVL, int(options.keep_alive_interval.count()));
}

}  // namespace torvale
