/*
 * Tests route choice, uplink and address tracking, resolver parsing, socket ownership and ping
 * against the real kernel. Tests that change the network do so inside `in_own_network` and are
 * skipped where that isn't allowed. The socket tests open real sockets through `open_socket` and
 * expect this very process to be found as their holder. Cost is checked in two ways: by counting
 * calls of `bind`, which is replaced here for the whole program, and by comparing the processor
 * time of look-ups with each other instead of with fixed limits.
 */
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "async/runtime.h"
#include "async/task_set.h"
#include "base/sockaddr.h"
#include "platform/dns_servers.h"
#include "platform/machine.h"
#include "platform/own_addresses.h"
#include "platform/owned_fd.h"
#include "platform/ping.h"
#include "platform/routes.h"
#include "platform/socket_owner.h"
#include "platform/system_process_finder.h"
#include "platform/testing.h"
#include "platform/uplink_watch.h"

// Atomic because the replacement below serves every thread of the program.
static std::atomic<int> binds = 0;

// Takes the place of the C library's `bind`, so that look-ups which probe an address by binding
// can be counted. It makes the system call directly, since calling `bind` from here would only
// call itself.
extern "C" int bind(int socket, const sockaddr* address, socklen_t size) noexcept {
    ++binds;
    return int(syscall(SYS_bind, socket, address, size));
}

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace testing;

const IpAddress kLoopback = *IpAddress::parse("127.0.0.1");

TEST(Routes, TheLongestPrefixThenTheLowestMetricWins) {
    const auto route = [](const char* to, const char* interface, uint32_t metric) {
        return SystemRoute{*IpNetwork::parse(to), interface, metric};
    };
    const std::vector<SystemRoute> routes = {
        route("0.0.0.0/0", "a", 55), route("0.0.0.0/0", "b", 35),  route("0.0.0.0/0", "c", 35),
        route("10.0.0.0/8", "d", 0), route("10.1.0.0/16", "e", 9), route("::/0", "f", 90),
    };
    // 2001::1 must get f although its metric of 90 is the highest, because an IPv4 default does
    // not contain an IPv6 address.
    const std::pair<const char*, const char*> cases[] = {
        {"1.1.1.1", "b"}, {"10.2.0.1", "d"}, {"10.1.2.3", "e"}, {"2001::1", "f"}};
    for (const auto& [to, interface] : cases)
        EXPECT_EQ(best_route(routes, *IpAddress::parse(to))->interface, interface) << to;
    EXPECT_EQ(best_default_route(routes)->interface, "b");
    // Without routes the answer is a null pointer, which callers have to check before they use it.
    EXPECT_EQ(best_default_route({}), nullptr);
}

// Two ways lead everywhere: the core's own device, which the system prefers, and the cable.
TEST(Routes, LeadPastTheOwnDevice) {
    const bool is_allowed = in_own_network([] {
        shell("ip link add own type veth peer name far && ip link set far up");
        shell("ip link add cable type veth peer name office && ip link set office up");
        shell("ip link set own up && ip link set cable up");
        shell("ip route add default dev own metric 1 && ip route add default dev cable metric 9");
        shell("ip route add 10.0.0.0/8 dev own && ip route add 10.1.0.0/16 dev office");
        const IpAddress far = *IpAddress::parse("203.0.113.7");
        // An empty name excludes no device but loopback, so metric 1 beats metric 9.
        EXPECT_EQ(interface_toward(far, ""), "own");
        EXPECT_EQ(interface_toward(far, "own"), "cable");
        EXPECT_EQ(interface_toward(*IpAddress::parse("10.1.2.3"), "own"), "office");
        shell("ip route del default dev cable");
        // The default route through the own device still exists, but it must not be offered as a
        // last resort: the answer is empty.
        EXPECT_EQ(interface_toward(far, "own"), "");
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

TEST(UplinkWatch, TellsOfEachNewWay) {
    const bool is_allowed = in_own_network([] {
        Runtime().run([]() -> Task<> {
            const auto watch = *UplinkWatch::open();
            // The first `next` reports the present state without waiting for a change. There is no
            // default route yet, hence the empty interface.
            EXPECT_EQ((co_await watch->next()).interface, "");
            shell(
                "ip link add cable type veth peer name radio && ip link set radio up && "
                "ip link set cable up && ip addr add 10.0.0.1/24 dev cable && "
                "ip addr add 10.1.0.1/24 dev radio && "
                "ip route add default via 10.0.0.2");
            const Uplink first = co_await watch->next();
            EXPECT_EQ(first.interface, "cable");
            EXPECT_EQ(first.addresses, std::vector{*IpAddress::parse("10.0.0.1")});
            shell("ip addr add 10.1.0.3/24 dev radio && ip route replace default via 10.1.0.2");
            EXPECT_EQ((co_await watch->next()).interface, "radio");
        }());
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

TEST(OwnAddresses, AreThoseWhosePacketsEndHere) {
    const bool is_allowed = in_own_network([] {
        shell("ip link add cable type veth peer name far && ip link set cable up");
        shell("ip addr add 10.5.0.1/24 brd + dev cable && ip addr add fd77::1/64 dev cable nodad");
        shell("ip route add default via 10.5.0.9 && ip -6 route add default via fd77::9");
        shell("ip route add local 192.0.2.0/24 dev lo");
        const std::pair<const char*, bool> cases[] = {
            {"10.5.0.1", true},    {"192.0.2.7", true},    {"fd77::1", true},  {"127.0.0.9", true},
            {"10.5.0.255", false}, {"203.0.113.7", false}, {"fd77::7", false}, {"::", true}};
        // With `ip_nonlocal_bind` at 1 the kernel lets sockets bind to foreign addresses, too. The
        // answers have to be the same under both settings, so a successful bind alone can't be
        // taken as proof.
        for (const char* setting : {"0", "1"}) {
            shell(fmt::format(
                "for v in 4 6; do echo {} > /proc/sys/net/ipv$v/ip_nonlocal_bind; done", setting));
            for (const auto& [ip, is_own] : cases)
                EXPECT_EQ(is_own_address(*IpAddress::parse(ip)), is_own) << ip << ' ' << setting;
        }
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

TEST(OwnAddresses, AreAskedForOnceAfterChanges) {
    const bool is_allowed = in_own_network([] {
        const IpAddress ip = *IpAddress::parse("192.0.2.7");
        OwnAddresses own;
        // Returns whether `contains` had to ask the system, and checks on the way that its answer
        // agrees with a direct look-up.
        const auto asks = [&] {
            const int before = binds;
            EXPECT_EQ(own.contains(ip), is_own_address(ip));
            // The direct `is_own_address` accounts for one bind. Any more come from `contains`,
            // which adds none when it answers from memory.
            return binds - before > 1;
        };
        for (const char* change :
             {"ip addr add 192.0.2.7/32 dev lo", "ip addr del 192.0.2.7/32 dev lo"}) {
            // Both calls that follow fall into the second after the change in which nothing is
            // reused, so both have to ask.
            shell(change);
            // An address that goes is there for another moment when the kernel tells of it.
            EXPECT_TRUE(asks() && asks()) << change;
            // Reuse should begin about a second after the last notice. Ten seconds leave room for
            // a slow machine, and the loop ends at the first answer from memory.
            const auto end = std::chrono::steady_clock::now() + 10s;
            while (asks() && std::chrono::steady_clock::now() < end)
                std::this_thread::sleep_for(10ms);
            // Once the network is quiet, a hundred calls in a row must get by without asking.
            for (int i = 0; i < 100; ++i)
                EXPECT_FALSE(asks()) << change;
        }
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

// A look-up that fails for want of a descriptor must not be remembered as "not own". If it were,
// the last expectation would get the stale false.
TEST(OwnAddresses, AreAskedForAgainAfterAShortageOfDescriptors) {
    const bool is_allowed = in_own_network([] {
        const IpAddress ip = *IpAddress::parse("192.0.2.7");
        shell("ip addr add 192.0.2.7/32 dev lo");
        OwnAddresses own;
        (void)own.contains(*IpAddress::parse("192.0.2.8"));  // opens what it listens to
        // Outlasts the second of settling. Before that nothing is reused anyway, and a wrongly
        // remembered answer would go unnoticed.
        std::this_thread::sleep_for(1100ms);
        rlimit usual;
        getrlimit(RLIMIT_NOFILE, &usual);
        // Only the soft limit drops to zero. The hard one stays, so that the process may raise its
        // limit again. Descriptors that are already open keep working, the one for notices among
        // them.
        const rlimit none{0, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        EXPECT_FALSE(own.contains(ip));
        setrlimit(RLIMIT_NOFILE, &usual);
        EXPECT_TRUE(own.contains(ip));
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

TEST(DnsServers, AreReadFromResolvConf) {
    const auto servers = parse_resolv_conf(
        "# nameserver 9.9.9.9\nsearch lan\nnameserver 1.1.1.1 \n nameserver\t::1\n"
        "nameserver fe80::1%lo # here\nnameserver 1.1.1.1\nnameserver\nnameserver name.test");
    ASSERT_EQ(servers.size(), 3u);
    EXPECT_EQ(servers[0].text(), "1.1.1.1:53");
    EXPECT_EQ(servers[1].text(), "[::1]:53");
    // The zone %lo becomes an interface index, and loopback has index 1.
    EXPECT_EQ(servers[2].scope_id, 1u);
}

// A socket of this process, connected if there is somebody to connect to.
std::pair<OwnedFd, SocketAddress> open_socket(int type, const char* own,
                                              std::optional<SocketAddress> to = {}) {
    // Port 0 lets the system choose a free one, which is read back below, so tests can't collide
    // over a fixed port.
    sockaddr_storage address{};
    socklen_t size = to_sockaddr({*IpAddress::parse(own), 0}, address);
    OwnedFd fd(socket(address.ss_family, type | SOCK_CLOEXEC, 0));
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    EXPECT_EQ(bind(fd.get(), generic, size), 0);
    if (to) {
        sockaddr_storage peer{};
        // The peer is written in the family of the own socket: one bound to `::` reaches an IPv4
        // server by its mapped address.
        const socklen_t peer_size = to_sockaddr(*to, peer, address.ss_family);
        EXPECT_EQ(connect(fd.get(), reinterpret_cast<sockaddr*>(&peer), peer_size), 0);
    } else if (type == SOCK_STREAM) {
        // Only a stream socket without a peer listens. A datagram socket receives as soon as it is
        // bound.
        EXPECT_EQ(listen(fd.get(), 8), 0);
    }
    // `getsockname` takes the room available and not the length of the address that was bound.
    size = sizeof address;
    getsockname(fd.get(), generic, &size);
    return {std::move(fd), *from_sockaddr(address)};
}

// Each case gives what is known of some traffic: its source and perhaps its counterpart. Without a
// counterpart the source alone has to do.
TEST(ProcessFinder, FindsWhoHoldsASocket) {
    const auto [listener, server] = open_socket(SOCK_STREAM, "127.0.0.1");
    const auto [tcp, tcp_own] = open_socket(SOCK_STREAM, "127.0.0.1", server);
    // An IPv6 socket that speaks IPv4: the kernel lists it among the IPv6 sockets although its
    // traffic is IPv4.
    const auto [mapped, mapped_own] = open_socket(SOCK_STREAM, "::", server);
    const auto [udp, udp_own] = open_socket(SOCK_DGRAM, "127.0.0.1");
    const auto [any, any_own] = open_socket(SOCK_DGRAM, "0.0.0.0");
    const auto [any6, any6_own] = open_socket(SOCK_DGRAM, "::");
    const auto [connected, connected_own] = open_socket(SOCK_DGRAM, "127.0.0.1", udp_own);
    const IpAddress elsewhere = *IpAddress::parse("192.0.2.1");
    // A socket bound to every address still sends from a particular one, so its traffic is looked
    // up by loopback and the socket's port.
    const SocketAddress from_any{kLoopback, any_own.port}, from_any6{kLoopback, any6_own.port};
    struct Case {
        const char* what;
        Network network;
        SocketAddress source;
        std::optional<SocketAddress> counterpart;
        bool is_found;
    };
    const Case cases[] = {
        {"exact", Network::Tcp, tcp_own, server, true},
        {"by source", Network::Tcp, tcp_own, {}, true},
        {"IPv4 from an IPv6 socket", Network::Tcp, mapped_own, server, true},
        {"the same by source", Network::Tcp, mapped_own, {}, true},
        {"a listener", Network::Tcp, server, {}, false},
        {"UDP", Network::Udp, udp_own, {}, true},
        {"on every address", Network::Udp, from_any, {}, true},
        {"on every address, exactly", Network::Udp, from_any, udp_own, true},
        {"on every IPv6 address", Network::Udp, from_any6, {}, true},
        {"connected UDP", Network::Udp, connected_own, udp_own, true},
        {"another network", Network::Udp, tcp_own, {}, false},
        {"another machine", Network::Udp, {elsewhere, any_own.port}, {}, false},
        {"the same, exactly", Network::Udp, {elsewhere, any_own.port}, udp_own, false},
    };
    // The path of the running program, to compare with the one found, since a socket of another
    // process might answer to the same port.
    const std::string own_path = std::filesystem::read_symlink("/proc/self/exe");
    for (const Case& c : cases) {
        // A new finder for each case, so that none can profit from what an earlier one has
        // learned.
        const auto info =
            Runtime().run(SystemProcessFinder().find(c.network, c.source, c.counterpart));
        // Another program may have the same port in the other network.
        ASSERT_EQ(info && info->path == own_path, c.is_found) << c.what;
        // What follows reads `info`, which may be null in the cases where nobody should be found.
        if (!c.is_found) continue;
        EXPECT_EQ(info->name, "platform_test");
        EXPECT_EQ(info->uid, getuid());
    }
}

// Three kinds of address: one with a listener of its own, one that only the listener on `::`
// covers, and the client's end of a connection, where nobody listens.
TEST(FindListener, TellsWhoWouldGetTheConnection) {
    const auto [listener, address] = open_socket(SOCK_STREAM, "127.0.0.1");
    const auto [client, own] = open_socket(SOCK_STREAM, "127.0.0.1", address);
    const auto [everywhere, any] = open_socket(SOCK_STREAM, "::");
    EXPECT_EQ(find_listener(address).value().user, getuid());
    // The listener is bound to `::` but takes IPv4 connections too, so it has to be found for
    // 127.0.0.1.
    EXPECT_EQ(find_listener({kLoopback, any.port}).value().user, getuid());
    EXPECT_FALSE(find_listener(own));
}

// Counts the work of all threads of this process and leaves out time spent waiting, so other
// programs disturb the comparisons less than they would by the wall clock.
std::chrono::nanoseconds processor_time() {
    timespec time{};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

// Each look-up once read every descriptor of the program, which then had thousands: that is thirty
// times the work. What else the machine does makes some look-ups dearer, but not all of them.
TEST(ProcessFinder, CostsNoMoreForAProgramWithManySockets) {
    // The 1500 sockets below can exceed the usual soft limit on open descriptors.
    make_room_for_descriptors();
    Runtime().run([]() -> Task<> {
        constexpr size_t kFew = 50, kMany = 1500;
        std::vector<std::pair<OwnedFd, SocketAddress>> sockets;
        // `finder` is asked after each new socket and so follows the program as it grows;
        // `asked_late` first meets it when it has all 1500.
        SystemProcessFinder finder, asked_late;
        std::vector<std::chrono::nanoseconds> costs, late_costs;
        const auto ask = [](SystemProcessFinder* whom, SocketAddress own, auto* costs) -> Task<> {
            const auto start = processor_time();
            EXPECT_TRUE(co_await whom->find(Network::Udp, own, SocketAddress{kLoopback, 9}));
            costs->push_back(processor_time() - start);
        };
        while (sockets.size() < kMany) {
            sockets.push_back(open_socket(SOCK_DGRAM, "127.0.0.1"));
            co_await ask(&finder, sockets.back().second, &costs);
        }
        for (const auto& [socket, own] : sockets)
            co_await ask(&asked_late, own, &late_costs);
        // The cheapest of the first 50 look-ups is the yardstick. Work proportional to the number
        // of sockets would make the last ones about 1500 / 50 = 30 times dearer, well above the
        // tenfold that is allowed. Taking minima drops look-ups that were disturbed.
        const auto first = std::ranges::min(std::span(costs).first(kFew));
        EXPECT_LT(std::ranges::min(std::span(costs).last(kFew)), 10 * first);
        EXPECT_LT(std::ranges::min(late_costs), 10 * first);
    }());
}

// As when a program opens and closes connections as fast as it can.
TEST(ProcessFinder, SearchesOnceForAllWhoWait) {
    Runtime().run([]() -> Task<> {
        SystemProcessFinder finder;
        // Starts `count` look-ups together and returns the processor seconds until the last has
        // been answered. The ports belong to nobody, so that no look-up can end early with a find.
        const auto cost_of = [](SystemProcessFinder* finder, uint16_t count) -> Task<double> {
            const auto start = processor_time();
            TaskSet<std::shared_ptr<const ProcessInfo>> running;
            for (uint16_t port = 1; port <= count; ++port)  // nobody's
                running.start(finder->find(Network::Tcp, {kLoopback, port}, {}));
            while (running.is_owed())
                EXPECT_FALSE((co_await running.next()).second);
            co_return std::chrono::duration<double>(processor_time() - start).count();
        };
        // One second is only a starting value above any likely cost. The cheapest of ten runs then
        // serves as the price of a single search.
        double once = 1;
        for (int i = 0; i < 10; ++i)
            once = std::min(once, co_await cost_of(&finder, 1));
        // A search for each would cost about 1000 times `once`. Staying below 500 times shows that
        // those who wait share theirs.
        EXPECT_LT(co_await cost_of(&finder, 1000), 500 * once);
    }());
}

// Whoever comes last of many waits no longer than they do.
TEST(ProcessFinder, AnswersAllWhoWaitAtOnce) {
    Runtime().run([]() -> Task<> {
        SystemProcessFinder finder;
        const auto [socket, own] = open_socket(SOCK_DGRAM, "127.0.0.1");
        TaskSet<std::shared_ptr<const ProcessInfo>> running;
        size_t answered = 0;
        const auto find = [](SystemProcessFinder* finder, SocketAddress own,
                             size_t* answered) -> Task<std::shared_ptr<const ProcessInfo>> {
            // Counted inside the task and not when `running` hands the result over, so the number
            // tells how many have been answered and not how many were collected.
            auto process = co_await finder->find(Network::Udp, own, {});
            ++*answered;
            co_return process;
        };
        for (int i = 0; i < 100; ++i)
            running.start(find(&finder, own, &answered));
        while (answered < 2)
            EXPECT_TRUE((co_await running.next()).second);
        // Two have their answers by now. A single yield has to suffice for the other 98; were they
        // served one after another, the count would still fall short of 100.
        co_await Yield{};
        EXPECT_EQ(answered, 100u);
    }());
}

TEST(Ping, MeasuresOrSaysWhyNot) {
    const bool is_allowed = in_own_network([] {
        shell("ip link add hole type veth peer name far && ip link set far up");
        shell("ip addr add 10.0.0.1/24 dev hole && ip link set hole up");
        shell("ip neigh add 10.0.0.9 lladdr 02:00:00:00:00:09 dev hole");
        // Requests that are meant to fail wait for 50 ms at most; the one that is answered gets 10
        // s, so a busy machine doesn't spoil it.
        const auto ask = [](const char* from, const char* to, Clock::duration limit = 50ms) {
            return Runtime().run(
                ping(*IpAddress::parse(from), *IpAddress::parse(to), {1, 2}, limit));
        };
        EXPECT_LT(ask("127.0.0.1", "127.0.0.1", 10s).value(), 10s);
        EXPECT_EQ(ask("10.0.0.1", "10.0.0.9").error().kind, ErrorKind::TimedOut);
        EXPECT_EQ(ask("10.0.0.7", "10.0.0.9").error().kind, ErrorKind::AddressNotAvailable);
        EXPECT_EQ(ask("10.0.0.1", "192.0.2.1").error().kind, ErrorKind::Unreachable);
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

}  // namespace
}  // namespace torvale
