#include "inbound/listener_set.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include "base/sockaddr.h"
#include "inbound/listener_plan.h"
#include "log/log_watch.h"
#include "net/system_sockets.h"
#include "net/tcp_listener.h"
#include "platform/testing.h"
#include "profile/profile.h"
#include "proxy/plain/direct_port.h"
#include "server/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace testing;

const IpAddress kLoopback = *IpAddress::parse("127.0.0.1");

// Says where it was to go, then listens to the end.
struct NamingTunnel final : InboundHandler {
    explicit NamingTunnel(TaskScope s) : scope(std::move(s)) {}

    void handle_tcp(InboundRequest request, std::unique_ptr<Stream> stream) override {
        scope.spawn_until_cancelled(
            name(request.inbound->name + " " + request.destination.host_text(), std::move(stream)));
    }
    void handle_udp(const UdpClient&, DatagramBatch) override {}

    static Task<> name(std::string text, std::unique_ptr<Stream> stream) {
        must(co_await stream->write(as_bytes(text)));
        co_await echo(std::move(stream));
    }

    TaskScope scope;
};

struct Listeners {
    std::shared_ptr<TaskTracker> tasks = std::make_shared<TaskTracker>();
    TaskScope scope{Loop::here(), tasks, Token()};
    ListenerSet set{scope, std::make_shared<NamingTunnel>(scope)};

    Task<> run(std::vector<ListenerSpec> wanted) {
        const auto faults = co_await set.apply(std::move(wanted), {});
        EXPECT_TRUE(faults.empty());
    }
};

ListenerSpec spec(std::string name, std::vector<ListenAddress> addresses, std::string target) {
    return {.id = {.name = name},
            .text = name,
            .addresses = std::move(addresses),
            .inbound = {InboundKind::Tunnel, name},
            .server = {forwarded_port(DomainAddress{target, 1})}};
}

Task<std::unique_ptr<Stream>> connect(uint16_t port) {
    co_return must(co_await SystemSockets().connect_tcp({kLoopback, port}, {}));
}

Task<std::string> hear(Stream* stream) {
    co_return std::string(as_text(must(co_await timeout(5s, stream->read())).data()));
}

void run_in_own_network(Task<> (*test)()) {
    if (!in_own_network([&] { Runtime().run(test()); })) GTEST_SKIP() << "needs its own network";
}

TEST(ListenerSet, KeepsASocketWhoseAddressStays) {
    run_in_own_network([]() -> Task<> {
        Listeners listeners;
        const uint16_t port = 1001, other = 1002;
        co_await listeners.run({spec("a", {{kLoopback, port}}, "old")});
        const auto before = co_await connect(port);
        EXPECT_EQ(co_await hear(before.get()), "a old");

        // A new socket would reset whoever isn't accepted yet.
        const auto waiting = co_await connect(port);
        co_await listeners.run({spec("a", {{kLoopback, port}, {kLoopback, other}}, "new")});
        EXPECT_EQ(co_await hear(waiting.get()), "a new");
        EXPECT_EQ(co_await hear((co_await connect(other)).get()), "a new");

        // The port changes hands and families while the first connection lives.
        co_await listeners.run({spec("b", {{{}, port}}, "all")});
        EXPECT_EQ(co_await hear((co_await connect(port)).get()), "b all");
        EXPECT_FALSE(co_await SystemSockets().connect_tcp({kLoopback, other}, {}));
        co_await say_and_shut(before.get(), "x");
        EXPECT_EQ(co_await hear_out(before.get()), "echo x");
        co_await listeners.run({});
        EXPECT_FALSE(co_await SystemSockets().connect_tcp({kLoopback, port}, {}));
    });
}

TEST(ListenerSet, TellsWhatDoesNotRun) {
    run_in_own_network([]() -> Task<> {
        Listeners listeners;
        const uint16_t port = 1001, free = 1002;
        const auto taken = must(TcpListener::open({kLoopback, port}));
        ListenerSpec silent = spec("c", {{kLoopback, free}}, "x");
        silent.server = {};
        const auto faults = co_await listeners.set.apply(
            {spec("a", {{kLoopback, port}, {kLoopback, free}}, "x"), spec("b", {{{}, port}}, "x"),
             spec("a", {{{}, port}}, "x"), silent},
            {});
        std::vector<std::string> texts;
        for (const auto& fault : faults)
            texts.push_back(fault.text + " " + fault.address + " " + fault.error.text());
        const std::string in_use = Error::from_errno(EADDRINUSE).text();
        EXPECT_EQ(texts, (std::vector<std::string>{
                             fmt::format("a 127.0.0.1:{} {}", port, in_use),
                             fmt::format("b :{} {}", port, in_use),
                             fmt::format("c 127.0.0.1:{} no network to listen on", free)}));
        EXPECT_EQ(co_await hear((co_await connect(free)).get()), "a x");
    });
}

TEST(ListenerSet, LeavesDescriptorsToOthers) {
    run_in_own_network([]() -> Task<> {
        rlimit usual;
        getrlimit(RLIMIT_NOFILE, &usual);
        const rlimit few{200, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
        Listeners listeners;
        std::vector<ListenAddress> addresses;
        for (uint16_t port = 1001; port <= 1300; ++port)
            addresses.push_back({kLoopback, port});
        const auto faults = co_await listeners.set.apply({spec("a", addresses, "x")}, {});
        EXPECT_EQ(faults.size(), 200u);
        EXPECT_EQ(faults.front().error.os_code, EMFILE);
        EXPECT_EQ(co_await hear((co_await connect(1001)).get()), "a x");
        setrlimit(RLIMIT_NOFILE, &usual);
    });
}

TEST(ListenerSet, WaitsQuietlyForDescriptors) {
    run_in_own_network([]() -> Task<> {
        Listeners listeners;
        LogWatch log(LogLevel::Warning, LogWatch::Scope::Forced);
        co_await listeners.run({spec("a", {{kLoopback, 1001}}, "x")});
        TcpStream client(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0));
        rlimit usual;
        getrlimit(RLIMIT_NOFILE, &usual);
        const rlimit none{0, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        sockaddr_storage port{};
        const socklen_t size = to_sockaddr({kLoopback, 1001}, port);
        connect(client.tcp_socket()->get(), reinterpret_cast<sockaddr*>(&port), size);
        co_await sleep(100ms);
        setrlimit(RLIMIT_NOFILE, &usual);
        must(co_await client.connected());
        EXPECT_EQ(co_await hear(&client), "a x");
        const auto [lines, lost] = log.take();
        EXPECT_EQ(lines.size(), 1u);
        EXPECT_EQ(lines.front().text, "accept: out of file descriptors, backing off");
    });
}

// Each listener with its addresses, then each fault.
std::string plan(const GeneralSettings& settings, const ProfileListeners& listeners = {}) {
    const auto plan =
        plan_listeners(settings, listeners, {std::make_shared<Slot<AccessPolicy>>(), nullptr});
    std::string text;
    for (const auto& listener : plan.listeners) {
        text += listener.text + " " + listener.inbound.name;
        for (const ListenAddress& address : listener.addresses)
            text += " " + address.text();
        text += "; ";
    }
    for (const auto& fault : plan.faults)
        text += fmt::format("{} {}: {}; ", fault.text, fault.address, fault.error.text());
    return text;
}

TEST(ListenerPlan, FollowsTheGeneralSettings) {
    EXPECT_EQ(plan({.mixed_port = 1,
                    .http_port = 2,
                    .socks_port = 3,
                    .redir_port = 4,
                    .tproxy_port = 5,
                    .bind_address = "192.168.1.5"}),
              "Mixed(http+socks) DEFAULT-MIXED 127.0.0.1:1; HTTP DEFAULT-HTTP 127.0.0.1:2; "
              "SOCKS DEFAULT-SOCKS 127.0.0.1:3; Redirect DEFAULT-REDIR 127.0.0.1:4; "
              "TProxy DEFAULT-TPROXY 127.0.0.1:5; ");
    const std::pair<const char*, const char*> cases[] = {
        {" * ", "HTTP DEFAULT-HTTP :2; "},
        {"", "HTTP DEFAULT-HTTP :2; "},
        {"localhost", "HTTP DEFAULT-HTTP 127.0.0.1:2; "},
        {"[::1]", "HTTP DEFAULT-HTTP [::1]:2; "},
        {"0.0.0.0", "HTTP DEFAULT-HTTP 0.0.0.0:2; "},
        {" my-host", "HTTP  my-host: invalid network address: my-host; "},
    };
    for (const auto& [address, expected] : cases)
        EXPECT_EQ(plan({.http_port = 2, .allow_lan = true, .bind_address = address}), expected);
}

TEST(ListenerPlan, FollowsTheProfilesList) {
    const Profile profile = must(load_profile(R"(
listeners:
- {name: a, type: socks, listen: 0.0.0.0, port: 7-8}
- {name: b, type: tunnel, port: 9, network: [tcp], target: "a.org:80"}
- {name: c, type: tunnel, port: 9, network: [tcp], target: a.org}
- {name: d, type: redir, listen: 127.0.0.1}
tunnels:
- {network: [tcp, udp], address: "127.0.0.1:10", target: "8.8.8.8:53"}
)"));
    EXPECT_EQ(plan({}, profile.listeners),
              "socks a a :7 :8; tunnel b b :9; Tunnel tcp/udp,127.0.0.1:10,8.8.8.8:53 "
              "Tunnel tcp/udp,127.0.0.1:10,8.8.8.8:53 127.0.0.1:10; "
              "tunnel c :9: invalid target a.org; redir d : no port to listen on; ");
}

}  // namespace
}  // namespace torvale
