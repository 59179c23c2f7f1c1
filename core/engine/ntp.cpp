#include "engine/ntp.h"

#include <fmt/chrono.h>

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "base/big_endian.h"
#include "base/clock_offset.h"
#include "base/random.h"
#include "log/log.h"
#include "platform/machine.h"
#include "providers/retry_delay.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

constexpr int64_t k1970 = 2'208'988'800;  // in seconds since 1900, from which the protocol counts

// Seconds and a binary fraction of one.
nanoseconds read_time(Bytes at) {
    const auto value = big_endian<uint64_t>(at.first(8));
    const auto fraction = ((value & UINT32_MAX) * 1'000'000'000 + (1u << 31)) >> 32;
    return std::chrono::seconds(int64_t(value >> 32) - k1970) + nanoseconds(fraction);
}

Result<nanoseconds> refuse(const char* why) {
    return fail(ErrorKind::InvalidData, why);
}

Task<Result<nanoseconds>> ask(const NtpConfig* config, std::shared_ptr<TunnelDialer> tunnel) {
    const Address server = Address::from_host_port(config->server, config->port);
    const std::string& proxy = config->dialer_proxy;
    auto session = CO_TRY(
        co_await tunnel->open_udp({.to = server, .through = proxy.empty() ? "DIRECT" : proxy}));

    NtpNonce nonce;
    fill_random(nonce);
    DatagramBatch question;
    question.push_back({Buffer::copy_of(ntp_request(nonce), Buffer::kDatagramHeadRoom), server});
    const auto sent = Clock::wall();
    const auto start = Clock::now();
    CO_TRY(co_await session->send(std::move(question)));
    const DatagramBatch reply = CO_TRY(co_await session->receive());
    co_return read_ntp_reply(reply.front().data.data(), nonce, sent, Clock::now() - start);
}

// False when the system doesn't let us.
bool correct_system_clock(nanoseconds offset) {
    const auto now = Clock::wall() + std::chrono::duration_cast<Clock::duration>(offset);
    if (auto set = set_system_time(now); !set) {
        log_error("Write time to system: {}", set.error().text());
        return false;
    }
    log_info("Sync system time success: {:%F %T}", now);
    return true;
}

std::string duration_text(nanoseconds length) {
    const double count = double(length.count());
    if (length >= 1s) return fmt::format("{:.3f}s", count / 1e9);
    if (length >= 1ms) return fmt::format("{:.3f}ms", count / 1e6);
    if (length >= 1us) return fmt::format("{:.3f}µs", count / 1e3);
    return fmt::format("{}ns", length.count());
}

// Changes when somebody sets the clock, and while the computer sleeps.
nanoseconds ahead_of_steady() {
    return Clock::wall().time_since_epoch() - Clock::now().time_since_epoch();
}

// Until the next measurement is due: soon when the clock isn't what it was at the last one, but
// ever later while all fail.
Task<> rest(std::chrono::minutes interval, nanoseconds measured_at, uint32_t failures) {
    constexpr Clock::duration kStep = 30s;
    const auto start = Clock::now(), end = start + interval;
    const auto soonest = start + retry_delay(failures, interval);
    do
        co_await sleep(std::min(kStep, end - Clock::now()));
    while (Clock::now() < end &&
           (Clock::now() < soonest || std::chrono::abs(ahead_of_steady() - measured_at) < 1s));
}

}  // namespace

std::array<uint8_t, 48> ntp_request(const NtpNonce& nonce) {
    std::array<uint8_t, 48> request{0xe3};  // no leap indicator, version 4, client
    std::ranges::copy(nonce, request.begin() + 40);
    return request;
}

Result<nanoseconds> read_ntp_reply(Bytes reply, const NtpNonce& nonce,
                                   std::chrono::system_clock::time_point sent,
                                   Clock::duration elapsed) {
    if (reply.size() < 48) return refuse("short reply");
    if ((reply[0] & 7) != 4) return refuse("not a server reply");
    if (reply[1] == 0) return refuse("kiss of death");
    if (!std::ranges::equal(reply.subspan(24, 8), nonce))
        return refuse("reply does not answer the request");
    const nanoseconds received = read_time(reply.subspan(32)),
                      answered = read_time(reply.subspan(40));
    if (answered < 0s) return refuse("time before 1970");
    const nanoseconds asked = sent.time_since_epoch();
    return ((received - asked) + (answered - (asked + elapsed))) / 2;
}

Task<> run_ntp(NtpConfig config, std::weak_ptr<TunnelDialer> tunnel) {
    struct Stop {
        ~Stop() {
            clock_offset = nanoseconds(0);
            log_info("NTP service stop");
        }
    } stop;
    log_info("NTP service start, sync system time is {}", config.write_to_system);
    nanoseconds measured_at = ahead_of_steady();
    uint32_t failures = 0;  // since then
    for (;; co_await rest(std::chrono::minutes(config.interval), measured_at, failures)) {
        Result<nanoseconds> offset = fail(ErrorKind::NotConnected);
        for (int attempt = 0; attempt < 3 && !offset; ++attempt)
            if (auto dialer = tunnel.lock())
                offset = co_await timeout(5s, ask(&config, std::move(dialer)));
        if (!offset) {
            log_warning("Sync time failed: {}", offset.error().text());
            ++failures;
            continue;
        }
        if (*offset != 0ns)
            log_info("System clock is {} NTP time by {}", *offset > 0ns ? "behind" : "ahead of",
                     duration_text(std::chrono::abs(*offset)));
        clock_offset = *offset;
        if (config.write_to_system) {
            config.write_to_system = correct_system_clock(*offset);
            if (config.write_to_system) clock_offset = nanoseconds(0);
        }
        measured_at = ahead_of_steady();
        failures = 0;
    }
}

}  // namespace torvale
