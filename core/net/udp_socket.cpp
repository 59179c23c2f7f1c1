#include "net/udp_socket.h"

#include <netinet/in.h>
#include <netinet/udp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "base/sockaddr.h"
#include "log/log.h"
#include "net/routing_marks.h"
#include "net/socket_address.h"
#include "platform/redirection.h"

namespace torvale {
namespace {

// What the system takes in one segmented message.
constexpr size_t kMostSegments = 64;
constexpr size_t kMostBytes = Buffer::kMaxDatagram - 48;  // less the IPv6 and UDP headers

// In one batch, about.
constexpr size_t kMostReceived = 128;
constexpr size_t kMostReceivedBytes = 256 * 1024;

// The system's own choice loses parts of a burst of a hundred datagrams.
constexpr int kBuffers = 1024 * 1024;

int family_of(int socket) {
    int family = AF_UNSPEC;
    socklen_t size = sizeof family;
    getsockopt(socket, SOL_SOCKET, SO_DOMAIN, &family, &size);
    return family;
}

// What the system says beside a message.
struct Notes {
    size_t segment;  // the length of each datagram but the last, when it has put several together
    std::optional<SocketAddress> destination;
};

template <class T>
T read_note(const cmsghdr& note) {
    T value;
    std::memcpy(&value, CMSG_DATA(&note), sizeof value);
    return value;
}

template <class T>
IpAddress address_from(const T& octets) {
    return IpAddress::from_bytes({reinterpret_cast<const uint8_t*>(&octets), sizeof octets});
}

// `port` is the socket's own.
Notes read_notes(msghdr& message, size_t total, uint16_t port) {
    Notes notes{total, {}};
    for (cmsghdr* note = CMSG_FIRSTHDR(&message); note; note = CMSG_NXTHDR(&message, note)) {
        if (note->cmsg_level == SOL_UDP && note->cmsg_type == UDP_GRO) {
            notes.segment = size_t(read_note<int>(*note));
        } else if (note->cmsg_level == SOL_IP && note->cmsg_type == IP_PKTINFO) {
            notes.destination = {address_from(read_note<in_pktinfo>(*note).ipi_spec_dst), port};
        } else if (note->cmsg_level == SOL_IPV6 && note->cmsg_type == IPV6_PKTINFO) {
            const in6_addr to = read_note<in6_pktinfo>(*note).ipi6_addr;
            const bool is_group = IN6_IS_ADDR_MULTICAST(&to);
            if (!notes.destination)  // for IPv4 it stands there twice
                notes.destination = {is_group ? IpAddress{IpAddress::Family::V6} : address_from(to),
                                     port};
        } else if ((note->cmsg_level == SOL_IP && note->cmsg_type == IP_ORIGDSTADDR) ||
                   (note->cmsg_level == SOL_IPV6 && note->cmsg_type == IPV6_ORIGDSTADDR)) {
            sockaddr_storage address{};
            std::memcpy(&address, CMSG_DATA(note), note->cmsg_len - CMSG_LEN(0));
            notes.destination = from_sockaddr(address);
        }
    }
    return notes;
}

// The message needs room for it behind those that it has.
template <class T>
void add_note(msghdr& message, int level, int type, const T& value) {
    auto* note = reinterpret_cast<cmsghdr*>(static_cast<char*>(message.msg_control) +
                                            message.msg_controllen);
    *note = {CMSG_LEN(sizeof value), level, type};
    std::memcpy(CMSG_DATA(note), &value, sizeof value);
    message.msg_controllen += CMSG_SPACE(sizeof value);
}

// An interface of 0 is any.
void add_way(msghdr& message, const IpAddress& source, unsigned interface) {
    if (source.is_v4()) {
        in_pktinfo info{.ipi_ifindex = int(interface)};
        std::memcpy(&info.ipi_spec_dst, source.bytes.data(), sizeof info.ipi_spec_dst);
        add_note(message, SOL_IP, IP_PKTINFO, info);
    } else {
        in6_pktinfo info{.ipi6_ifindex = interface};
        std::memcpy(&info.ipi6_addr, source.bytes.data(), sizeof info.ipi6_addr);
        add_note(message, SOL_IPV6, IPV6_PKTINFO, info);
    }
}

}  // namespace

void set_socket_buffers(int socket, int bytes) {
    for (const auto [forced, plain] :
         {std::pair(SO_RCVBUFFORCE, SO_RCVBUF), std::pair(SO_SNDBUFFORCE, SO_SNDBUF)})
        if (setsockopt(socket, SOL_SOCKET, forced, &bytes, sizeof bytes) != 0)
            setsockopt(socket, SOL_SOCKET, plain, &bytes, sizeof bytes);
}

void share_port_with_answers(int socket, uint16_t port) {
    const int on = port < IPPORT_RESERVED;
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
}

Result<std::unique_ptr<UdpSocket>> UdpSocket::open(SocketAddress own, ListenOptions options) {
    const int family = own.ip.is_v4() ? AF_INET : AF_INET6;
    const int fd = socket(family, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0) return fail_errno(errno);
    auto udp = std::make_unique<UdpSocket>(fd);
    const int off = 0;
    if (options.ipv4_too) setsockopt(fd, SOL_IPV6, IPV6_V6ONLY, &off, sizeof off);
    if (options.any_address) {
        TRY(accept_for_any_address(fd));
        report_destinations(fd);
    } else if (own.ip.is_unspecified()) {
        const int on = 1;
        setsockopt(fd, SOL_IP, IP_PKTINFO, &on, sizeof on);
        if (family == AF_INET6) setsockopt(fd, SOL_IPV6, IPV6_RECVPKTINFO, &on, sizeof on);
    }
    TRY(udp->bind(own));
    share_port_with_answers(fd, own.port);
    udp->destination_ = udp->local_address();
    return udp;
}

Result<std::unique_ptr<UdpSocket>> UdpSocket::open_for_answers(IpAddress::Family family,
                                                               uint16_t port) {
    // Addresses that nobody has, so that nothing meant for a server of this machine comes here.
    static const IpAddress nobody[] = {*IpAddress::parse("192.0.0.8"), *IpAddress::parse("100::1")};
    const bool is_v4 = family == IpAddress::Family::V4;
    const int fd = socket(is_v4 ? AF_INET : AF_INET6, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0) return fail_errno(errno);
    auto udp = std::make_unique<UdpSocket>(fd);
    const int on = 1;
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);  // servers may use the port too
    TRY(accept_for_any_address(fd));
    TRY(udp->bind({nobody[!is_v4], port}));
    return udp;
}

UdpSocket::UdpSocket(int descriptor)
    : fd_(descriptor), family_(family_of(descriptor)), longest_segment_(kMostBytes) {
    const int on = 1;
    setsockopt(descriptor, SOL_UDP, UDP_GRO, &on, sizeof on);  // without it they come one by one
    set_socket_buffers(descriptor, kBuffers);
}

Result<> UdpSocket::bind(SocketAddress own) {
    sockaddr_storage address{};
    const socklen_t size = to_sockaddr(own, address, family_);
    if (::bind(fd_.get(), reinterpret_cast<sockaddr*>(&address), size) != 0)
        return fail_errno(errno);
    return {};
}

void UdpSocket::keep_datagrams_whole() {
    const int probe = IP_PMTUDISC_PROBE;
    setsockopt(fd_.get(), SOL_IP, IP_MTU_DISCOVER, &probe, sizeof probe);
    if (family_ == AF_INET6)
        setsockopt(fd_.get(), SOL_IPV6, IPV6_MTU_DISCOVER, &probe, sizeof probe);
}

void UdpSocket::pass_capture() {
    // Whoever may not do this can't capture anything either.
    setsockopt(fd_.get(), SOL_SOCKET, SO_MARK, &RoutingMarks::kUsual, sizeof RoutingMarks::kUsual);
}

SocketAddress UdpSocket::local_address() const {
    return *local_address_of(fd_.get());
}

// How many datagrams from the first on fit in one message: same peer, same length, only the last
// may be shorter.
size_t UdpSocket::run_length(std::span<const Datagram> batch) const {
    const size_t size = batch[0].data.size();
    if (size == 0 || size > longest_segment_) return 1;
    const size_t most = std::min({batch.size(), kMostSegments, kMostBytes / size});
    size_t count = 1;
    while (count < most && batch[count].peer == batch[0].peer) {
        const size_t next = batch[count].data.size();
        if (next == 0 || next > size) break;
        ++count;
        if (next < size) break;
    }
    return count;
}

int UdpSocket::send_run(const std::optional<IpAddress>& source, std::span<const Datagram> run) {
    const SocketAddress* to = run[0].peer.socket();
    if (!to) return EDESTADDRREQ;
    sockaddr_storage peer{};
    iovec parts[kMostSegments];
    for (size_t i = 0; i < run.size(); ++i)
        parts[i] = {const_cast<uint8_t*>(run[i].data.data().data()), run[i].data.size()};
    msghdr message{};
    message.msg_name = &peer;
    message.msg_namelen = to_sockaddr(*to, peer, family_);
    message.msg_iov = parts;
    message.msg_iovlen = run.size();
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(uint16_t)) + CMSG_SPACE(sizeof(in6_pktinfo))]{};
    message.msg_control = control;
    if (run.size() > 1) add_note(message, SOL_UDP, UDP_SEGMENT, uint16_t(run[0].data.size()));
    unsigned interface = to->ip.is_of_one_host() ? interface_ : 0;
    if (marks_ && to->ip.is_of_one_host()) {
        const auto found = marks_->interface_toward(to->ip);
        if (!found) return ENETUNREACH;
        interface = *found;
    }
    if (interface || (source && !source->is_unspecified()))
        add_way(message, source.value_or(IpAddress{to->ip.family}), interface);
    if (sendmsg(fd_.get(), &message, 0) >= 0) return 0;
    const bool has_lost_way = marks_ && errno == ENODEV;  // others may still be there
    return has_lost_way ? ENETUNREACH : errno;
}

Task<Result<>> UdpSocket::send(DatagramBatch batch) {
    return send({}, std::move(batch));
}

Task<Result<>> UdpSocket::send_from(IpAddress source, DatagramBatch batch) {
    return send(std::optional(source), std::move(batch));
}

Task<Result<>> UdpSocket::send(std::optional<IpAddress> source, DatagramBatch batch) {
    std::span<const Datagram> left = batch;
    int refusal = 0;  // of several in one message
    while (!left.empty()) {
        const size_t count = refusal ? 1 : run_length(left);
        const int error = send_run(source, left.first(count));
        if (error == EAGAIN) {
            co_await fd_.writable();
        } else if (count > 1 && (error == EINVAL || error == EMSGSIZE || error == EIO)) {
            // Longer than this way allows, or no device on it that can cut messages. The first goes
            // by itself: a single datagram may be cut into fragments.
            refusal = error;
        } else if (error == ENODEV) {
            co_return fail_errno(error);  // the interface that it is bound to is gone for good
        } else {
            // Where the single one is refused too, others may have a wider way.
            if (refusal && !error) longest_segment_ = refusal == EIO ? 0 : left[0].data.size() - 1;
            refusal = 0;
            if (error)
                log_debug("[UDP] send to {} failed: {}", left[0].peer.text(),
                          Error::from_errno(error).text());
            left = left.subspan(count);
        }
    }
    co_return Result<>{};
}

Result<DatagramBatch> UdpSocket::receive_now() {
    // Datagrams move from here into storage of their own size, so that a long queue of small ones
    // stays small.
    alignas(64) static thread_local uint8_t landing[Buffer::kMaxDatagram];
    DatagramBatch batch = std::exchange(next_batch_, {});
    if (!batch.empty()) destination_ = next_destination_;
    size_t bytes = 0;
    while (next_batch_.empty() && batch.size() < kMostReceived && bytes < kMostReceivedBytes &&
           !fd_.is_drained()) {
        sockaddr_storage peer{};
        iovec whole{landing, sizeof landing};
        alignas(
            cmsghdr) char control[CMSG_SPACE(sizeof(int)) + 2 * CMSG_SPACE(sizeof(sockaddr_in6))];
        msghdr message{};
        message.msg_name = &peer;
        message.msg_namelen = sizeof peer;
        message.msg_iov = &whole;
        message.msg_iovlen = 1;
        message.msg_control = control;
        message.msg_controllen = sizeof control;
        const ssize_t received = recvmsg(fd_.get(), &message, 0);
        if (received < 0) {
            if (errno == EAGAIN)
                fd_.mark_drained();
            else if (batch.empty())
                return fail_errno(errno);
            break;
        }
        const Address from = *from_sockaddr(peer);
        Bytes rest{landing, size_t(received)};
        bytes += rest.size();
        const Notes notes = read_notes(message, rest.size(), destination_.port);
        const bool is_next =
            notes.destination && !batch.empty() && *notes.destination != destination_;
        if (notes.destination) (is_next ? next_destination_ : destination_) = *notes.destination;
        DatagramBatch& received_for = is_next ? next_batch_ : batch;
        do {
            const size_t size = std::min(notes.segment, rest.size());
            received_for.push_back(
                {Buffer::copy_of(rest.first(size), Buffer::kDatagramHeadRoom), from});
            rest = rest.subspan(size);
        } while (!rest.empty());
    }
    return batch;
}

Task<Result<DatagramBatch>> UdpSocket::receive_when_ready() {
    for (;;) {
        co_await fd_.readable();
        auto batch = receive_now();
        if (!batch || !batch->empty()) co_return batch;
    }
}

Task<Result<DatagramBatch>> UdpSocket::receive() {
    return [this]() -> Task<Result<DatagramBatch>> {
        auto batch = receive_now();
        if (!batch || !batch->empty()) return batch;
        return receive_when_ready();
    };
}

}  // namespace torvale
