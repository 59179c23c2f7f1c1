#include "tunnel/ping_relay.h"

#include <netinet/icmp6.h>
#include <netinet/in.h>
#include <netinet/ip_icmp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "async/fd.h"
#include "async/race.h"
#include "base/big_endian.h"
#include "base/random.h"
#include "base/sockaddr.h"
#include "log/log.h"
#include "netstack/checksum.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kLimit = 10s;
constexpr size_t kHeaderSize = 8;

bool is_echo(Bytes message, uint8_t type) {
    return message.size() >= kHeaderSize && message[0] == type && message[1] == 0;
}

// The identifier is this core's own. With the program's, the system would hand the answer to the
// program too, which would see it twice.
void sign(std::span<uint8_t> request, bool is_v4) {
    fill_random(request.subspan(4, 2));
    if (!is_v4) return;  // the system computes the checksum
    request[2] = request[3] = 0;
    netstack::Checksum checksum;
    checksum.add(request);
    write_big_endian(checksum.value(), request.subspan(2, 2));
}

Task<Result<>> exchange(const DialServices* services, IpAddress to, Bytes request) {
    const bool is_v4 = to.is_v4();
    const int descriptor =
        socket(is_v4 ? AF_INET : AF_INET6, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC,
               is_v4 ? int(IPPROTO_ICMP) : int(IPPROTO_ICMPV6));
    if (descriptor < 0) co_return fail_errno(errno);
    Fd fd(descriptor);
    CO_TRY(services->sockets->hold(descriptor, to, services->socket_defaults));
    sockaddr_storage peer{};
    const socklen_t size = to_sockaddr({to, 0}, peer);
    if (connect(descriptor, reinterpret_cast<sockaddr*>(&peer), size) != 0 ||
        send(descriptor, request.data(), request.size(), 0) < 0)
        co_return fail_errno(errno);
    for (;;) {
        uint8_t packet[2048];
        const ssize_t count = recv(descriptor, packet, sizeof packet, MSG_TRUNC);
        if (count < 0 && errno != EAGAIN) co_return fail_errno(errno);
        if (count < 0) {
            co_await fd.readable();
            continue;
        }
        if (size_t(count) > sizeof packet) continue;
        Bytes answer(packet, size_t(count));
        if (is_v4) answer = answer.subspan(std::min(answer.size(), (packet[0] & 15) * 4uz));
        if (is_echo(answer, is_v4 ? uint8_t(ICMP_ECHOREPLY) : uint8_t(ICMP6_ECHO_REPLY)) &&
            std::ranges::equal(answer.subspan(4, 4), request.subspan(4, 4)))
            co_return Result<>{};
    }
}

}  // namespace

// By its identifier and its number.
bool PingRelay::Ping::is(const IpAddress& host, Bytes other) const {
    return to == host && std::ranges::equal(other.subspan(4, 4), Bytes(request).subspan(4, 4));
}

void PingRelay::ask(std::shared_ptr<const DialServices> services, IpAddress to,
                    std::vector<uint8_t> request, std::move_only_function<void()> answered) {
    if (!is_echo(request, to.is_v4() ? uint8_t(ICMP_ECHO) : uint8_t(ICMP6_ECHO_REQUEST))) return;
    if (std::ranges::any_of(waiting_, [&](const auto& own) { return own->is(to, request); }))
        return;
    if (waiting_.size() == kMostWaiting) {
        waiting_.front()->given_up.cancel();
        waiting_.pop_front();
    }
    sign(request, to.is_v4());
    const auto ping = waiting_.emplace_back(
        std::make_shared<Ping>(to, std::move(request), scope_.token().child()));
    const std::shared_ptr<void> place(
        nullptr, [self = shared_from_this(), ping](void*) { std::erase(self->waiting_, ping); });
    scope_.with_token(ping->given_up)
        .spawn_until_cancelled(holding(place, run(std::move(services), ping, std::move(answered))));
}

Task<> PingRelay::run(std::shared_ptr<const DialServices> services, std::shared_ptr<Ping> ping,
                      std::move_only_function<void()> answered) {
    const auto done = co_await timeout(kLimit, exchange(services.get(), ping->to, ping->request));
    if (done)
        answered();
    else
        log_debug("[ICMP] {} did not answer: {}", ping->to.text(), done.error().text());
}

}  // namespace torvale
