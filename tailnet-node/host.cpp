#include "tailnet-node/host.h"

#include <sys/socket.h>

#include <array>
#include <cerrno>

#include "base/sockaddr.h"
#include "base/text.h"
#include "net/tcp_stream.h"

namespace torvale::tailnet {

Result<> Host::prepare_socket(int fd, const IpAddress& toward) const {
    const std::string address = toward.text();
    const uint32_t family = toward.is_v4() ? 4 : 6;
    if (callbacks_.prepare_socket(callbacks_.ctx, uint64_t(fd), family, 0, address.data(),
                                  address.size()) == 0)
        return {};
    return fail(ErrorKind::PermissionDenied, "the host didn't allow a socket");
}

Task<Result<std::unique_ptr<Stream>>> Host::connect(SocketAddress to) const {
    sockaddr_storage address{};
    const socklen_t size = to_sockaddr(to, address);
    const int fd = socket(address.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0) co_return fail_errno(errno);
    auto stream = std::make_unique<TcpStream>(fd);
    CO_TRY(prepare_socket(fd, to.ip));
    if (::connect(fd, reinterpret_cast<const sockaddr*>(&address), size) != 0 &&
        errno != EINPROGRESS)
        co_return fail_errno(errno);
    CO_TRY(co_await stream->connected());
    co_return stream;
}

std::vector<IpAddress> Host::resolve(std::string_view name) const {
    std::array<char, 1024> lines;
    const ptrdiff_t size =
        callbacks_.resolve(callbacks_.ctx, name.data(), name.size(), 0, lines.data(), lines.size());
    std::vector<IpAddress> addresses;
    if (size <= 0) return addresses;
    for (const std::string_view line : Split({lines.data(), size_t(size)}, '\n'))
        if (const auto address = IpAddress::parse(line)) addresses.push_back(*address);
    return addresses;
}

}  // namespace torvale::tailnet
