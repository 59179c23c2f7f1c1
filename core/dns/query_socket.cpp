#include "dns/query_socket.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include "base/sockaddr.h"
#include "net/socket_address.h"
#include "net/udp_socket.h"

namespace torvale::dns {
namespace {

constexpr size_t kLongestQuery = 512;
constexpr size_t kMostAtOnce = 32;
constexpr int kBuffers = 4096 * 1024;  // for ten thousand questions at once

// What the system notes with a datagram about the address that it was sent to, or is sent from.
union Note {
    cmsghdr alignment;
    char v4[CMSG_SPACE(sizeof(in_pktinfo))];
    char v6[CMSG_SPACE(sizeof(in6_pktinfo))];
};

std::optional<IpAddress> read_note(msghdr& message) {
    for (cmsghdr* note = CMSG_FIRSTHDR(&message); note; note = CMSG_NXTHDR(&message, note)) {
        const auto* data = reinterpret_cast<const uint8_t*>(CMSG_DATA(note));
        if (note->cmsg_level == SOL_IP && note->cmsg_type == IP_PKTINFO)
            return IpAddress::from_bytes({data + offsetof(in_pktinfo, ipi_spec_dst), 4});
        if (note->cmsg_level == SOL_IPV6 && note->cmsg_type == IPV6_PKTINFO)
            return IpAddress::from_bytes({data + offsetof(in6_pktinfo, ipi6_addr), 16});
    }
    return {};
}

void write_note(const IpAddress& from, Note& note, msghdr& message) {
    message.msg_control = &note;
    message.msg_controllen = sizeof note;
    cmsghdr* header = CMSG_FIRSTHDR(&message);
    const Bytes octets = from.octets();
    if (from.is_v4()) {
        *header = {CMSG_LEN(sizeof(in_pktinfo)), SOL_IP, IP_PKTINFO};
        in_pktinfo info{};
        std::memcpy(&info.ipi_spec_dst, octets.data(), octets.size());
        std::memcpy(CMSG_DATA(header), &info, sizeof info);
        message.msg_controllen = CMSG_SPACE(sizeof info);
    } else {
        *header = {CMSG_LEN(sizeof(in6_pktinfo)), SOL_IPV6, IPV6_PKTINFO};
        in6_pktinfo info{};
        std::memcpy(&info.ipi6_addr, octets.data(), octets.size());
        std::memcpy(CMSG_DATA(header), &info, sizeof info);
        message.msg_controllen = CMSG_SPACE(sizeof info);
    }
}

}  // namespace

Result<std::unique_ptr<QuerySocket>> QuerySocket::open(SocketAddress own) {
    sockaddr_storage address{};
    const socklen_t size = to_sockaddr(own, address);
    const int fd = ::socket(address.ss_family, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0) return fail_errno(errno);
    auto socket = std::make_unique<QuerySocket>(fd);
    set_socket_buffers(fd, kBuffers);
    const int on = 1, off = 0;
    if (own.ip.is_v4()) {
        setsockopt(fd, SOL_IP, IP_PKTINFO, &on, sizeof on);
    } else {
        setsockopt(fd, SOL_IPV6, IPV6_RECVPKTINFO, &on, sizeof on);
        if (own.ip.is_unspecified()) setsockopt(fd, SOL_IPV6, IPV6_V6ONLY, &off, sizeof off);
    }
    if (bind(fd, reinterpret_cast<sockaddr*>(&address), size) != 0) return fail_errno(errno);
    share_port_with_answers(fd, own.port);
    return socket;
}

QuerySocket::QuerySocket(int descriptor)
    : fd_(descriptor), family_(local_address_of(descriptor)->ip.is_v4() ? AF_INET : AF_INET6) {}

SocketAddress QuerySocket::address() const {
    return *local_address_of(fd_.get());
}

std::vector<QueryDatagram> QuerySocket::receive_now() {
    static thread_local std::array<std::array<uint8_t, kLongestQuery>, kMostAtOnce> landing;
    std::array<mmsghdr, kMostAtOnce> headers{};
    std::array<sockaddr_storage, kMostAtOnce> clients;
    std::array<iovec, kMostAtOnce> parts;
    std::array<Note, kMostAtOnce> notes;
    for (size_t i = 0; i < kMostAtOnce; ++i) {
        parts[i] = {landing[i].data(), landing[i].size()};
        headers[i].msg_hdr = {.msg_name = &clients[i],
                              .msg_namelen = sizeof clients[i],
                              .msg_iov = &parts[i],
                              .msg_iovlen = 1,
                              .msg_control = &notes[i],
                              .msg_controllen = sizeof notes[i]};
    }
    const int count = recvmmsg(fd_.get(), headers.data(), headers.size(), 0, nullptr);
    if (count < 0 && errno == EAGAIN) fd_.mark_drained();
    std::vector<QueryDatagram> queries;
    for (int i = 0; i < count; ++i) {
        msghdr& header = headers[i].msg_hdr;
        const auto client = from_sockaddr(clients[i]);
        const auto asked = read_note(header);
        if (header.msg_flags & MSG_TRUNC || !client || !asked) continue;
        const auto& bytes = landing[i];
        queries.push_back({{bytes.begin(), bytes.begin() + headers[i].msg_len}, {*client, *asked}});
    }
    return queries;
}

Task<std::vector<QueryDatagram>> QuerySocket::receive() {
    for (;;) {
        auto queries = receive_now();
        if (!queries.empty()) co_return queries;
        if (fd_.is_drained())
            co_await fd_.readable();
        else
            co_await Yield{};
    }
}

// How many of them are done with.
size_t QuerySocket::send_now(std::span<const QueryDatagram> answers) {
    std::array<mmsghdr, kMostAtOnce> headers{};
    std::array<sockaddr_storage, kMostAtOnce> clients{};
    std::array<iovec, kMostAtOnce> parts;
    std::array<Note, kMostAtOnce> notes;
    const size_t most = std::min(answers.size(), kMostAtOnce);
    for (size_t i = 0; i < most; ++i) {
        const auto& [message, route] = answers[i];
        msghdr& header = headers[i].msg_hdr;
        parts[i] = {const_cast<uint8_t*>(message.data()), message.size()};
        header.msg_name = &clients[i];
        header.msg_namelen = to_sockaddr(route.client, clients[i], family_);
        header.msg_iov = &parts[i];
        header.msg_iovlen = 1;
        write_note(route.asked, notes[i], header);
    }
    const int sent = sendmmsg(fd_.get(), headers.data(), unsigned(most), 0);
    if (sent > 0) return size_t(sent);
    if (errno == EAGAIN) fd_.mark_full();
    return errno == EAGAIN || errno == EINTR ? 0 : 1;  // the first one can't be sent at all
}

Task<> QuerySocket::send(std::vector<QueryDatagram> answers) {
    const auto turn = co_await sending_.lock();
    for (std::span<const QueryDatagram> left = answers; !left.empty();) {
        if (fd_.is_full()) co_await fd_.writable();
        left = left.subspan(send_now(left));
    }
}

}  // namespace torvale::dns
