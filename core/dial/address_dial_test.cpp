#include "dial/address_dial.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <map>

#include "async/runtime.h"
#include "dial/refusal.h"
#include "net/stream.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

struct Connected final : Stream {
    explicit Connected(SocketAddress address) : peer(address) {}
    Task<Result<Buffer>> read() override { return Buffer(); }
    Task<Result<>> write(Bytes) override { return Result<>(); }
    Task<Result<>> shutdown() override { return Result<>(); }

    SocketAddress peer;
};

// What becomes of a connection to one address, and when.
struct Fate {
    std::chrono::milliseconds after;
    std::optional<Error> error = {};
};

using Fates = std::map<std::string, Fate>;

Task<Result<std::unique_ptr<Stream>>> meet(Fate fate, SocketAddress address) {
    co_await sleep(fate.after);
    if (fate.error) co_return fail(*fate.error);
    co_return std::make_unique<Connected>(address);
}

// The address that wins or the error, with the time it took.
std::string outcome(Fates fates, IpStrategy strategy, bool all_at_once) {
    DialPlan plan;
    for (const auto& [text, fate] : fates) {
        const IpAddress ip = *IpAddress::parse(text);
        (ip.is_v4() ? plan.v4 : plan.v6).push_back(ip);
    }
    return Runtime(0, Loop::Time::Virtual)
        .run([](Fates fates, DialPlan plan, IpStrategy strategy,
                bool all_at_once) -> Task<std::string> {
            const auto start = Clock::now();
            const auto stream = co_await dial_addresses<std::unique_ptr<Stream>>(
                plan, 443, strategy, all_at_once,
                [&](SocketAddress to) { return meet(fates.at(to.ip.text()), to); });
            const auto took =
                std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
            co_return fmt::format(
                "{} at {}",
                stream ? static_cast<Connected&>(**stream).peer.text() : stream.error().text(),
                took.count());
        }(fates, plan, strategy, all_at_once));
}

TEST(AddressDial, OneAddressWinsOrAllFailuresAreTold) {
    const Error refused = Error::from_errno(ECONNREFUSED), away = Error::from_errno(EHOSTUNREACH);
    const Error no_descriptors = Error::from_errno(EMFILE);
    const Error by_server = refuse_dial(DialRefusal::Reason::TargetRefused, "by server");
    struct Case {
        Fates fates;
        IpStrategy strategy;
        bool all_at_once;
        std::string outcome;
    };
    const auto dual = IpStrategy::Dual, prefer_v6 = IpStrategy::PreferIpv6;
    const Case cases[] = {
        // One family, in turn and at once.
        {{{"1.1.1.1", {100ms, refused}}, {"1.1.1.2", {50ms}}}, dual, false, "1.1.1.2:443 at 150"},
        {{{"1.1.1.1", {100ms}}, {"1.1.1.2", {50ms}}}, dual, true, "1.1.1.2:443 at 50"},
        {{{"::a", {100ms}}, {"::b", {50ms}}}, dual, false, "[::a]:443 at 100"},
        // Both at once: the fastest of all. With a preference it still has its head start.
        {{{"1.1.1.1", {100ms}}, {"::a", {50ms}}}, dual, true, "[::a]:443 at 50"},
        {{{"1.1.1.1", {50ms}}, {"::a", {100ms}}}, prefer_v6, true, "[::a]:443 at 100"},
        // The other family wins when the preferred one is late or fails, and not before.
        {{{"1.1.1.1", {200ms}}, {"::a", {50ms}}}, dual, false, "1.1.1.1:443 at 200"},
        {{{"1.1.1.1", {9s}}, {"::a", {50ms}}}, dual, false, "[::a]:443 at 300"},
        {{{"1.1.1.1", {9s}}, {"::a", {700ms}}}, dual, false, "[::a]:443 at 700"},
        {{{"1.1.1.1", {60ms, refused}}, {"::a", {50ms}}}, dual, false, "[::a]:443 at 60"},
        {{{"1.1.1.1", {60ms, refused}}, {"::a", {90ms}}}, dual, false, "[::a]:443 at 90"},
        {{{"1.1.1.1", {900ms}}, {"::a", {50ms, refused}}}, dual, false, "1.1.1.1:443 at 900"},
        {{{"1.1.1.1", {50ms}}, {"::a", {9s}}}, prefer_v6, false, "1.1.1.1:443 at 300"},
        // Failures, in the order of preference.
        {{{"1.1.1.1", {60ms, refused}}, {"::a", {50ms, away}}},
         dual,
         false,
         "Connection refused; No route to host at 60"},
        {{{"1.1.1.1", {60ms, refused}}, {"::a", {50ms, no_descriptors}}},
         dual,
         false,
         "Too many open files at 60"},
        {{{"1.1.1.1", {10ms, no_descriptors}}, {"1.1.1.2", {10ms}}},
         dual,
         false,
         "Too many open files at 10"},
        {{{"1.1.1.1", {10ms, no_descriptors}}, {"1.1.1.2", {20ms}}},
         dual,
         true,
         "Too many open files at 10"},
        {{{"1.1.1.1", {10ms, by_server}}, {"1.1.1.2", {10ms}}}, dual, false, "1.1.1.2:443 at 20"},
    };
    for (const Case& c : cases)
        EXPECT_EQ(outcome(c.fates, c.strategy, c.all_at_once), c.outcome);
}

// Each takes a descriptor, and a stranger's name may have thousands.
TEST(AddressDial, RacesNoMoreThanSomeDozensAtATime) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        DialPlan plan;
        for (uint8_t i = 0; i < 200; ++i)
            plan.v4.push_back({.bytes = {10, 0, 0, i}});
        int under_way = 0, most = 0;
        // NOLINTNEXTLINE(cppcoreguidelines-avoid-*): it stands as long as it runs
        const auto connect = [&](SocketAddress to) -> Task<Result<std::unique_ptr<Stream>>> {
            most = std::max(most, ++under_way);
            co_await sleep(1s);
            --under_way;
            if (to.ip.bytes[3] < 199) co_return fail(ErrorKind::ConnectionRefused);
            co_return std::make_unique<Connected>(to);
        };
        EXPECT_TRUE(co_await dial_addresses<std::unique_ptr<Stream>>(plan, 443, IpStrategy::Dual,
                                                                     true, connect));
        EXPECT_EQ(most, 64);
    }());
}

}  // namespace
}  // namespace torvale
