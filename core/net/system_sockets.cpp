#include "net/system_sockets.h"

#include <fmt/core.h>
#include <linux/filter.h>
#include <net/if.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <mutex>
#include <vector>

#include "base/big_endian.h"
#include "base/sockaddr.h"
#include "ipc/endpoint.h"
#include "log/log.h"
#include "net/routing_marks.h"
#include "net/tcp_stream.h"
#include "net/udp_socket.h"
#include "platform/helper_port.h"
#include "platform/local_socket.h"

namespace torvale {
namespace {

constexpr int kLargeUdpBuffer = 7 * 1024 * 1024;
constexpr int kShortUdpQueue = 104 * 1024;  // less than slow interfaces hold before they drop

Result<> set_option(int fd, int level, int name, int value, const char* what) {
    if (setsockopt(fd, level, name, &value, sizeof value) == 0) return {};
    return fail(Error::from_errno(errno).while_doing(fmt::format("{} {}", what, value)));
}

// Multipath sockets have learned some options only lately. Before, the system's own way holds.
Result<> unless_too_new(Result<> done, const SocketOptions& options) {
    if (!done && options.multipath && done.error().os_code == EOPNOTSUPP) return {};
    return done;
}

// Profiles are shared between routers, which use marks, and desktops, whose core may not set any.
Result<> set_mark(int fd, uint32_t mark) {
    auto marked = set_option(fd, SOL_SOCKET, SO_MARK, int(mark), "routing mark");
    if (marked || marked.error().os_code != EPERM) return marked;
    static std::once_flag warned;
    std::call_once(warned, [&] {
        log_warning("routing mark {} is ignored: only an administrator's core can set it", mark);
    });
    return {};
}

int family_of(const IpAddress& ip) {
    return ip.is_v4() ? AF_INET : AF_INET6;
}

bool is_stream(int fd) {
    int type = 0;
    socklen_t size = sizeof type;
    getsockopt(fd, SOL_SOCKET, SO_TYPE, &type, &size);
    return type == SOCK_STREAM;
}

Result<int> open_socket(const IpAddress& toward, int type, int protocol) {
    const int fd = socket(family_of(toward), type | SOCK_NONBLOCK | SOCK_CLOEXEC, protocol);
    if (fd >= 0) return fd;
    if (errno == EMFILE || errno == ENFILE)
        return fail(ErrorKind::OutOfResources, "the process is out of file descriptors");
    const Error error = Error::from_errno(errno);
    return fail(protocol == IPPROTO_MPTCP ? error.while_doing("multipath TCP") : error);
}

Result<> bind_to_interface(int fd, const std::string& name) {
    // The system would cut a longer name and take the interface that is called like the rest.
    const bool may_exist = name.size() < IFNAMSIZ;
    if (may_exist &&
        setsockopt(fd, SOL_SOCKET, SO_BINDTODEVICE, name.data(), socklen_t(name.size())) == 0)
        return {};
    if (!may_exist || errno == ENODEV)
        return fail(ErrorKind::Other, "interface " + name + " not found");
    return fail(Error::from_errno(errno).while_doing("bind to interface " + name));
}

// One that isn't there stops only what would leave by it.
Result<unsigned> find_interface(const std::string& name, const IpAddress& toward) {
    constexpr unsigned kNowhere = INT_MAX;
    if (const unsigned found = if_nametoindex(name.c_str())) return found;
    if (!toward.is_of_one_host()) return kNowhere;
    return fail(ErrorKind::Other, "interface " + name + " not found");
}

// The helper service and the GUI serve this user alone, and know him by his sockets. Who connects
// through the core may be anybody.
bool is_guarded(uint16_t port) {
    const auto guard = connect_locally(ipc::guard_of_port(port));
    return guard || guard.error().os_code == EAGAIN;  // which says that many ask
}

bool leads_to_this_machine(const std::optional<IpAddress>& ip) {
    return !ip || ip->is_loopback() || ip->is_unspecified();
}

Result<> spare_own_services(const SocketAddress& to) {
    if (!leads_to_this_machine(to.ip)) return {};
    if (!is_guarded(to.port) && read_helper_port() != to.port) return {};
    return fail(ErrorKind::PermissionDenied, "only this user's own programs may connect there");
}

// The same where only its owner knows the port: no answer of theirs reaches the socket.
Result<> spare_own_services(int fd) {
    auto ports = ipc::ports_with_guards();
    std::erase_if(ports, [](uint16_t port) { return !is_guarded(port); });
    if (const auto helper = read_helper_port()) ports.push_back(*helper);
    if (ports.empty()) return {};
    std::vector<sock_filter> program{BPF_STMT(BPF_LD | BPF_H | BPF_ABS, 0)};  // the sender's port
    for (const uint16_t port : ports) {
        program.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, port, 0, 1));
        program.push_back(BPF_STMT(BPF_RET | BPF_K, 0));
    }
    program.push_back(BPF_STMT(BPF_RET | BPF_K, UINT32_MAX));
    const sock_fprog filter{uint16_t(program.size()), program.data()};
    if (setsockopt(fd, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) == 0) return {};
    return fail_errno(errno);
}

Result<> connect_to(int fd, const SocketAddress& to) {
    sockaddr_storage peer{};
    const socklen_t size = to_sockaddr(to, peer);
    if (connect(fd, reinterpret_cast<sockaddr*>(&peer), size) == 0 || errno == EINPROGRESS)
        return {};
    return fail_errno(errno);
}

}  // namespace

Result<> set_keep_alive(int fd, const SocketOptions& options) {
    const auto seconds = [](std::chrono::seconds set) {
        constexpr std::chrono::seconds kLongest{32'767};  // the system refuses more
        return set.count() ? int(std::min(set, kLongest).count()) : 15;
    };
    TRY(set_option(fd, SOL_SOCKET, SO_KEEPALIVE, options.keep_alive, "keep-alive"));
    if (!options.keep_alive) return {};
    const auto set_time = [&](int name, std::chrono::seconds time, const char* what) {
        return unless_too_new(set_option(fd, IPPROTO_TCP, name, seconds(time), what), options);
    };
    TRY(set_time(TCP_KEEPIDLE, options.keep_alive_idle, "keep-alive idle time"));
    return set_time(TCP_KEEPINTVL, options.keep_alive_interval, "keep-alive interval");
}

Result<> shorten_queue(int fd) {
    constexpr int kMostUnsent = 64 * 1024;
    return set_option(fd, IPPROTO_TCP, TCP_NOTSENT_LOWAT, kMostUnsent, "unsent bytes");
}

Task<Result<std::unique_ptr<Stream>>> SystemSockets::connect_tcp(SocketAddress to,
                                                                 SocketOptions options) {
    to = map_address(to);
    CO_TRY(spare_own_services(to));
    const int fd =
        CO_TRY(open_socket(to.ip, SOCK_STREAM, options.multipath ? IPPROTO_MPTCP : IPPROTO_TCP));
    auto stream = std::make_unique<TcpStream>(fd);
    CO_TRY(mark(fd, options));
    CO_TRY(bind(fd, to.ip, options));
    CO_TRY(set_keep_alive(fd, options));
    if (options.short_queue) CO_TRY(unless_too_new(shorten_queue(fd), options));
    if (options.patience.count())
        CO_TRY(unless_too_new(
            set_option(fd, IPPROTO_TCP, TCP_USER_TIMEOUT,
                       int(std::chrono::milliseconds(options.patience).count()), "patience"),
            options));
    CO_TRY(connect_to(fd, to));
    CO_TRY(co_await stream->connected());
    co_return stream;
}

Result<std::unique_ptr<PacketSession>> SystemSockets::open_udp(IpAddress toward,
                                                               SocketOptions options) {
    const int fd = TRY(open_socket(toward, SOCK_DGRAM, 0));
    auto session = std::make_unique<UdpSocket>(fd);
    TRY(mark(fd, options));
    if (options.only_peer)
        TRY(bind(fd, toward, options));
    else if (!options.interface_name.empty())
        session->use_interface(TRY(find_interface(options.interface_name, toward)));
    else if (marks_)
        session->find_interfaces(marks_);
    if (!toward.is_v4()) TRY(set_option(fd, IPPROTO_IPV6, IPV6_V6ONLY, 1, "IPv6 only"));
    if (options.large_udp_buffers) set_socket_buffers(fd, kLargeUdpBuffer);
    if (options.short_queue)
        TRY(set_option(fd, SOL_SOCKET, SO_SNDBUF, kShortUdpQueue, "send buffer"));
    if (options.whole_datagrams) session->keep_datagrams_whole();
    if (options.cut_datagrams && toward.is_v4())  // IPv6 has no routers that do it
        TRY(set_option(fd, SOL_IP, IP_MTU_DISCOVER, IP_PMTUDISC_DONT, "datagram fragments"));
    TRY(session->bind({IpAddress{.family = toward.family}, 0}));
    if (options.only_peer) TRY(connect_to(fd, *options.only_peer));
    return session;
}

Result<> SystemSockets::hold(int fd, std::optional<IpAddress> toward,
                             const SocketOptions& options) {
    if (leads_to_this_machine(toward) && is_stream(fd)) TRY(spare_own_services(fd));
    TRY(mark(fd, options));
    return bind(fd, toward, options);
}

Result<> SystemSockets::mark(int fd, const SocketOptions& options) {
    if (options.routing_mark) {
        if (marks_) TRY(marks_->use(*options.routing_mark));
        TRY(set_mark(fd, *options.routing_mark));
    } else if (marks_) {
        // Whoever may not do this can't capture anything either.
        setsockopt(fd, SOL_SOCKET, SO_MARK, &RoutingMarks::kUsual, sizeof RoutingMarks::kUsual);
    }
    return {};
}

Result<> SystemSockets::bind(int fd, const std::optional<IpAddress>& toward,
                             const SocketOptions& options) {
    // Packets to the others never leave the machine or the link.
    if (toward && !toward->is_of_one_host()) return {};
    if (!options.interface_name.empty()) return bind_to_interface(fd, options.interface_name);
    const uint32_t interface = marks_ ? TRY(marks_->interface_toward(toward)) : 0;
    if (!interface) return {};
    return set_option(fd, SOL_SOCKET, SO_BINDTOIFINDEX, int(interface), "bind to interface");
}

SocketAddress SystemSockets::map_address(SocketAddress address) const {
    const auto& b = address.ip.bytes;
    const bool is_wrapped = unwraps_ip4p_ && !address.ip.is_v4() && b[0] == 0x20 && b[1] == 0x01 &&
                            b[2] == 0 && b[3] == 0;
    if (!is_wrapped) return address;
    const SocketAddress inside{IpAddress::from_bytes(Bytes(b).last(4)),
                               big_endian<uint16_t>(Bytes(b).subspan(10, 2))};
    log_debug("Convert IP4P address {} to {}", address.text(), inside.text());
    return inside;
}

}  // namespace torvale
