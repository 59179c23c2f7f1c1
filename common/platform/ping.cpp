/*
 * Sends one ICMP echo request and waits for its reply, for an error that quotes it, or for the
 * time limit. `ping` opens, binds and connects the socket and builds the request; `exchange` sends
 * it and sorts what comes back, with `next_refusal` reading the socket's error queue. A raw socket
 * sees other programs' ICMP traffic as well, so `is_raw` decides throughout whether identifiers
 * are compared.
 */
#include "platform/ping.h"

#include <linux/errqueue.h>
#include <netinet/in.h>
#include <netinet/ip.h>
#include <netinet/ip_icmp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>

#include "async/fd.h"
#include "async/race.h"
#include "base/random.h"
#include "base/sockaddr.h"

namespace torvale {
namespace {

struct Echo {
    icmphdr head{};
    PingPayload payload{};
};
// The struct is sent as it lies in memory: 8 bytes of header and 16 of payload, with no room for
// padding.
static_assert(sizeof(Echo) == 24);

// The Internet checksum, taken while the checksum field is still zero. The carry is folded in
// twice because the first fold can carry again: 0x1ffff becomes 0x10000, then 0x10001, of which
// the low 16 bits, 1, are inverted to 0xfffe.
uint16_t checksum(const Echo& echo) {
    uint16_t words[sizeof echo / 2];
    std::memcpy(words, &echo, sizeof echo);
    uint32_t sum = 0;
    for (const uint16_t word : words)
        sum += word;
    sum = (sum & 0xffff) + (sum >> 16);
    return uint16_t(~(sum + (sum >> 16)));
}

int open_icmp_socket(int type) {
    return socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_ICMP);
}

// The next error that the system keeps for this socket, and whether it quotes this request: a raw
// socket hears of those that others' packets to the same host have met, too.
struct Refusal {
    int error = 0;
    bool is_ours = false;
};
std::optional<Refusal> next_refusal(int fd, bool is_raw, const Echo& echo) {
    icmphdr quoted{};
    alignas(cmsghdr) uint8_t control[256];
    iovec part{&quoted, sizeof quoted};
    msghdr message{};
    message.msg_iov = &part;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    const ssize_t count = recvmsg(fd, &message, MSG_ERRQUEUE);
    if (count < 0) return {};
    // On a datagram socket the kernel puts in an identifier of its own, so the quoted one would
    // not match ours.
    Refusal refusal{.is_ours = count == sizeof quoted && quoted.type == ICMP_ECHO &&
                               (!is_raw || quoted.un.echo.id == echo.head.un.echo.id)};
    for (cmsghdr* one = CMSG_FIRSTHDR(&message); one; one = CMSG_NXTHDR(&message, one)) {
        if (one->cmsg_level != SOL_IP || one->cmsg_type != IP_RECVERR) continue;
        sock_extended_err error;
        std::memcpy(&error, CMSG_DATA(one), sizeof error);
        refusal.error = int(error.ee_errno);
    }
    return refusal;
}

Task<Result<>> exchange(Fd* fd, bool is_raw, Echo echo) {
    if (send(fd->get(), &echo, sizeof echo, 0) < 0) co_return fail_errno(errno);
    for (;;) {
        uint8_t packet[512];
        const ssize_t count = recv(fd->get(), packet, sizeof packet, 0);
        if (count < 0 && errno != EAGAIN) {
            // Reading the error queue overwrites `errno`.
            const int error = errno;
            auto refusal = next_refusal(fd->get(), is_raw, echo);
            if (!refusal) co_return fail_errno(error);
            for (; refusal; refusal = next_refusal(fd->get(), is_raw, echo))
                if (refusal->is_ours) co_return fail_errno(refusal->error);
            // All the queued errors belonged to others, so the wait goes on.
            continue;
        }
        if (count < 0) {
            co_await fd->readable();
            continue;
        }
        Bytes answer(packet, size_t(count));
        // Raw sockets deliver the IPv4 header too. Its length is in the low four bits of the first
        // byte, in units of four bytes: 0x45 gives 5 * 4 = 20.
        if (is_raw) answer = answer.subspan(std::min(answer.size(), (packet[0] & 15) * 4uz));
        icmphdr head;
        if (answer.size() < sizeof head) continue;
        std::memcpy(&head, answer.data(), sizeof head);
        // A raw socket sees the answers to everybody's requests; the other kind has its own number.
        if (head.type != ICMP_ECHOREPLY) continue;
        if (is_raw && head.un.echo.id != echo.head.un.echo.id) continue;
        if (std::ranges::equal(answer.subspan(sizeof head), echo.payload)) co_return Result<>{};
        co_return fail(ErrorKind::InvalidData, "the reply does not answer the request");
    }
}

}  // namespace

Task<Result<std::chrono::milliseconds>> ping(IpAddress source, IpAddress destination,
                                             PingPayload payload, Clock::duration limit,
                                             std::function<Result<>(int descriptor)> prepare) {
    // A raw socket needs privileges; the datagram kind is tried when it is refused.
    int descriptor = open_icmp_socket(SOCK_RAW);
    const bool is_raw = descriptor >= 0;
    if (!is_raw) descriptor = open_icmp_socket(SOCK_DGRAM);  // for whom the system allows it
    if (descriptor < 0) co_return fail(Error::from_errno(errno).while_doing("open an ICMP socket"));
    Fd fd(descriptor);
    if (prepare) CO_TRY(prepare(descriptor));
    constexpr int kYes = 1;
    (void)setsockopt(descriptor, SOL_IP, IP_RECVERR, &kYes, sizeof kYes);
    sockaddr_storage from{}, to{};
    const socklen_t from_size = to_sockaddr({source, 0}, from);
    const socklen_t to_size = to_sockaddr({destination, 0}, to);
    if (bind(descriptor, reinterpret_cast<sockaddr*>(&from), from_size) != 0 ||
        connect(descriptor, reinterpret_cast<sockaddr*>(&to), to_size) != 0)
        co_return fail_errno(errno);

    Echo echo;
    echo.head.type = ICMP_ECHO;
    // A random identifier tells this request from those of other pings on the same machine.
    fill_random({reinterpret_cast<uint8_t*>(&echo.head.un.echo.id), 2});
    echo.payload = payload;
    // Comes last, as it covers the identifier and the payload.
    echo.head.checksum = checksum(echo);
    const auto start = Clock::now();
    limit = std::max<Clock::duration>(limit, std::chrono::milliseconds(1));
    CO_TRY(co_await timeout(limit, exchange(&fd, is_raw, echo)));
    // Rounds down, so a reply within less than a millisecond gives 0.
    co_return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
}

}  // namespace torvale
