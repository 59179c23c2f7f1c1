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
#include "net/socket_address.h"

namespace torvale {
namespace {

// What the system takes in one segmented message.
constexpr size_t kMostSegments = 64;
constexpr size_t kMostBytes = Buffer::kMaxDatagram - 48;  // less the IPv6 and UDP headers

constexpr size_t kMostReceived = 128;

// The system's own choice loses parts of a burst of a hundred datagrams.
constexpr int kBuffers = 1024 * 1024;

int family_of(int socket) {
    int family = AF_UNSPEC;
    socklen_t size = sizeof family;
    getsockopt(socket, SOL_SOCKET, SO_DOMAIN, &family, &size);
    return family;
}

// The length of each datagram but the last in a message that the system has put together.
size_t segment_size(msghdr& message, size_t total) {
    for (cmsghdr* note = CMSG_FIRSTHDR(&message); note; note = CMSG_NXTHDR(&message, note))
        if (note->cmsg_level == SOL_UDP && note->cmsg_type == UDP_GRO) {
            int size;
            std::memcpy(&size, CMSG_DATA(note), sizeof size);
            return size_t(size);
        }
    return total;
}

}  // namespace

void set_socket_buffers(int socket, int bytes) {
    for (const auto [forced, plain] :
         {std::pair(SO_RCVBUFFORCE, SO_RCVBUF), std::pair(SO_SNDBUFFORCE, SO_SNDBUF)})
        if (setsockopt(socket, SOL_SOCKET, forced, &bytes, sizeof bytes) != 0)
            setsockopt(socket, SOL_SOCKET, plain, &bytes, sizeof bytes);
}

Result<std::unique_ptr<UdpSocket>> UdpSocket::open(SocketAddress own) {
    const int family = own.ip.is_v4() ? AF_INET : AF_INET6;
    const int fd = socket(family, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0) return fail_errno(errno);
    auto udp = std::make_unique<UdpSocket>(fd);
    TRY(udp->bind(own));
    return udp;
}

UdpSocket::UdpSocket(int descriptor)
    : fd_(descriptor), family_(family_of(descriptor)), longest_segment_(kMostBytes) {
    const int on = 1;
    setsockopt(descriptor, SOL_UDP, UDP_GRO, &on, sizeof on);  // without it they come one by one
    set_buffers(kBuffers);
}

void UdpSocket::set_buffers(int bytes) {
    set_socket_buffers(fd_.get(), bytes);
}

Result<> UdpSocket::bind(SocketAddress own) {
    sockaddr_storage address{};
    const socklen_t size = to_sockaddr(own, address, family_);
    if (::bind(fd_.get(), reinterpret_cast<sockaddr*>(&address), size) != 0)
        return fail_errno(errno);
    return {};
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

int UdpSocket::send_run(std::span<const Datagram> run) {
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
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(uint16_t))]{};
    if (run.size() > 1) {
        message.msg_control = control;
        message.msg_controllen = sizeof control;
        cmsghdr* note = CMSG_FIRSTHDR(&message);
        *note = {CMSG_LEN(sizeof(uint16_t)), SOL_UDP, UDP_SEGMENT};
        const auto size = uint16_t(run[0].data.size());
        std::memcpy(CMSG_DATA(note), &size, sizeof size);
    }
    return sendmsg(fd_.get(), &message, 0) < 0 ? errno : 0;
}

Task<Result<>> UdpSocket::send(DatagramBatch batch) {
    std::span<const Datagram> left = batch;
    while (!left.empty()) {
        const size_t count = run_length(left);
        const int error = send_run(left.first(count));
        if (error == EAGAIN) {
            co_await fd_.writable();
        } else if (count > 1 && (error == EINVAL || error == EMSGSIZE || error == EIO)) {
            // Longer than the way allows, or no device on it that can cut messages. Once more, one
            // by one: a single datagram may be cut into fragments.
            longest_segment_ = error == EIO ? 0 : left[0].data.size() - 1;
        } else {
            if (error)
                log_debug("[UDP] send to {} failed: {}", left[0].peer.host_text(),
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
    DatagramBatch batch;
    while (batch.size() < kMostReceived && !fd_.is_drained()) {
        sockaddr_storage peer{};
        iovec whole{landing, sizeof landing};
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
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
        const size_t segment = segment_size(message, rest.size());
        do {
            const size_t size = std::min(segment, rest.size());
            batch.push_back({Buffer::copy_of(rest.first(size), Buffer::kDatagramHeadRoom), from});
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
