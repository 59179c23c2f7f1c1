#include "net/system_sockets.h"

#include <fmt/core.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <net/if.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <netinet/udp.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <fstream>
#include <sstream>

#include "async/race.h"
#include "base/sockaddr.h"
#include "ipc/endpoint.h"
#include "net/routing_marks.h"
#include "net/socket_address.h"
#include "net/tcp_listener.h"
#include "net/testing.h"
#include "net/udp_socket.h"
#include "platform/local_socket.h"
#include "platform/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace testing;

const IpAddress kLoopback = *IpAddress::parse("127.0.0.1");

SocketAddress address(const char* ip, uint16_t port) {
    return {*IpAddress::parse(ip), port};
}

int option(const Stream& stream, int level, int name) {
    int value = -1;
    socklen_t size = sizeof value;
    const int fd = const_cast<Stream&>(stream).tcp_socket()->get();
    EXPECT_EQ(getsockopt(fd, level, name, &value, &size), 0) << level << " " << name;
    return value;
}

TEST(SystemSockets, KeepConnectionsAlive) {
    Runtime().run([]() -> Task<> {
        const auto listener = must(TcpListener::open({kLoopback, 0}));
        SystemSockets sockets;
        const auto usual = must(co_await sockets.connect_tcp(listener->address(), {}));
        EXPECT_EQ(option(*usual, SOL_SOCKET, SO_KEEPALIVE), 1);
        SocketOptions options{.keep_alive_idle = 0s, .keep_alive_interval = 24h};
        const auto set = must(co_await sockets.connect_tcp(listener->address(), options));
        EXPECT_EQ(option(*set, IPPROTO_TCP, TCP_KEEPIDLE), 15);
        EXPECT_EQ(option(*set, IPPROTO_TCP, TCP_KEEPINTVL), 32'767);
        options.keep_alive = false;
        const auto off = must(co_await sockets.connect_tcp(listener->address(), options));
        EXPECT_EQ(option(*off, SOL_SOCKET, SO_KEEPALIVE), 0);
    }());
}

TEST(TcpListener, GivesConnectionsTheirEndsAndOptions) {
    Runtime().run([]() -> Task<> {
        for (const char* ip : {"127.0.0.1", "::"}) {
            const auto listener = must(TcpListener::open(address(ip, 0), {.ipv4_too = true}));
            const SocketAddress to{kLoopback, listener->address().port};
            const auto client = must(co_await SystemSockets().connect_tcp(to, {}));
            const auto server = must(co_await listener->accept());
            EXPECT_EQ(server->peer_address(), static_cast<TcpStream&>(*client).local_address());
            EXPECT_EQ(server->local_address(), to);
            EXPECT_EQ(client->peer_address(), to);
            EXPECT_EQ(option(*server, IPPROTO_TCP, TCP_NODELAY), 1);
            EXPECT_EQ(option(*server, SOL_SOCKET, SO_KEEPALIVE), 1);
        }
    }());
}

TEST(SystemSockets, UnwrapIp4pAddresses) {
    const auto wrapped = address("2001::1f90:c000:201", 443);
    EXPECT_EQ(SystemSockets(nullptr, true).map_address(wrapped), address("192.0.2.1", 8080));
    EXPECT_EQ(SystemSockets().map_address(wrapped), wrapped);
    const auto other = address("2001:1::1f90:c000:201", 443);
    EXPECT_EQ(SystemSockets(nullptr, true).map_address(other), other);
}

TEST(SystemSockets, SpareWhatServesTheUserAlone) {
    const TemporaryFolder runtime;
    setenv("XDG_RUNTIME_DIR", runtime.path.c_str(), 1);
    Runtime().run([]() -> Task<> {
        const auto listener = must(TcpListener::open({kLoopback, 0}));
        const uint16_t port = listener->address().port;
        auto guard = must(listen_locally(ipc::guard_of_port(port)));
        for (const bool is_guarded : {true, false}) {
            if (!is_guarded) guard = {};  // as when its program was killed
            for (const char* ip : {"127.0.0.1", "0.0.0.0", "::ffff:127.0.0.1"})
                EXPECT_EQ(bool(co_await SystemSockets().connect_tcp(address(ip, port), {})),
                          !is_guarded)
                    << ip;
        }
    }());
    unsetenv("XDG_RUNTIME_DIR");
}

TEST(SystemSockets, KeepOtherLibrariesFromWhatServesTheUserAlone) {
    const TemporaryFolder runtime;
    setenv("XDG_RUNTIME_DIR", runtime.path.c_str(), 1);
    const auto guarded = must(LoopbackListener::open()), open = must(LoopbackListener::open());
    const auto guard = must(listen_locally(ipc::guard_of_port(guarded.port)));
    for (const auto toward : {std::optional(kLoopback), std::optional<IpAddress>()})
        for (const auto* to : {&open, &guarded}) {
            const OwnedFd socket(::socket(AF_INET, SOCK_STREAM, 0));
            EXPECT_TRUE(SystemSockets().hold(socket.get(), toward, {}));
            const timeval patience{.tv_usec = 100'000};
            setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
            sockaddr_storage address;
            const socklen_t size = to_sockaddr({kLoopback, to->port}, address);
            EXPECT_EQ(connect(socket.get(), reinterpret_cast<sockaddr*>(&address), size) == 0,
                      to == &open);
        }
    unsetenv("XDG_RUNTIME_DIR");
}

TEST(SystemSockets, RefuseWithoutDescriptors) {
    Runtime().run([]() -> Task<> {
        rlimit usual;
        getrlimit(RLIMIT_NOFILE, &usual);
        const rlimit none{0, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        const auto stream = co_await SystemSockets().connect_tcp({kLoopback, 1}, {});
        const auto udp = SystemSockets().open_udp(kLoopback, {});
        setrlimit(RLIMIT_NOFILE, &usual);
        EXPECT_EQ(stream.error().text(), "the process is out of file descriptors");
        EXPECT_EQ(udp.error().kind, ErrorKind::OutOfResources);
    }());
}

// Options that need rights or a prepared network, each seen on a live connection.
Task<> use_every_option() {
    const auto listener = must(TcpListener::open(address("10.0.0.1", 0)));
    const SocketAddress to = listener->address();
    SystemSockets sockets;

    const auto marked = must(co_await sockets.connect_tcp(to, {.routing_mark = 77}));
    EXPECT_EQ(option(*marked, SOL_SOCKET, SO_MARK), 77);

    const auto marks = std::make_shared<RoutingMarks>();
    SystemSockets own(marks);
    EXPECT_EQ(option(*must(co_await own.connect_tcp(to, {})), SOL_SOCKET, SO_MARK),
              int(RoutingMarks::kUsual));
    must(co_await own.connect_tcp(to, {.routing_mark = 77}));
    EXPECT_EQ(marks->all(), (std::set<uint32_t>{77, RoutingMarks::kUsual}));
    for (uint32_t mark = 1000; mark < 2000; ++mark)  // as a subscription may want
        (void)marks->use(mark);
    EXPECT_FALSE(co_await own.connect_tcp(to, {.routing_mark = 2000}));
    EXPECT_TRUE(co_await own.connect_tcp(to, {.routing_mark = 77}));

    const auto bound = must(co_await sockets.connect_tcp(to, {.interface_name = "cable"}));
    EXPECT_NE(option(*bound, SOL_SOCKET, SO_BINDTOIFINDEX), 0);
    const auto local = must(TcpListener::open({kLoopback, 0}));
    const auto free = co_await sockets.connect_tcp(local->address(), {.interface_name = "cable"});
    EXPECT_EQ(option(*free.value(), SOL_SOCKET, SO_BINDTOIFINDEX), 0);
    for (const char* name : {"absent", "cable-and-more-than-names-may-have"}) {
        const auto lost = co_await sockets.connect_tcp(to, {.interface_name = name});
        EXPECT_EQ(lost.error().text(), std::string("interface ") + name + " not found");
        EXPECT_FALSE(sockets.open_udp(to.ip, {.interface_name = name}));
    }

    SocketAddress neighbour = address("fe80::9", 53);
    neighbour.scope_id = if_nametoindex("cable");
    for (const SocketAddress& peer : {to, neighbour})
        EXPECT_TRUE(sockets.open_udp(peer.ip, {.only_peer = peer})) << peer.text();
    const SocketAddress far = address("192.0.2.1", 53);
    EXPECT_EQ(sockets.open_udp(far.ip, {.only_peer = far}).error().kind, ErrorKind::Unreachable);

    const auto multipath = must(co_await sockets.connect_tcp(to, {.multipath = true}));
    EXPECT_EQ(option(*multipath, SOL_SOCKET, SO_PROTOCOL), IPPROTO_MPTCP);

    // This thread alone gives up its rights.
    __user_cap_header_struct version{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct nothing[_LINUX_CAPABILITY_U32S_3]{};
    syscall(SYS_capset, &version, nothing);
    const auto unmarked = must(co_await sockets.connect_tcp(to, {.routing_mark = 77}));
    EXPECT_EQ(option(*unmarked, SOL_SOCKET, SO_MARK), 0);
    EXPECT_TRUE(co_await sockets.connect_tcp(to, {.interface_name = "cable"}));
}

TEST(SystemSockets, OptionsAreReal) {
    const bool is_allowed = in_own_network([] {
        shell("ip link add cable type veth peer name far && ip link set far up");
        shell("ip addr add 10.0.0.1/24 dev cable && ip link set cable up");
        shell("ip addr add fe80::1/64 dev cable nodad");
        Runtime().run(use_every_option());
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

// In packets.
uint64_t sent_by(const std::string& interface) {
    std::ifstream table("/proc/thread-self/net/dev");
    const std::string head = " " + interface + ":";
    uint64_t sent = 0;
    for (std::string line; std::getline(table, line);)
        if (const size_t place = line.find(head); place != line.npos) {
            std::istringstream numbers(line.substr(place + head.size()));
            for (int i = 0; i < 10; ++i)
                numbers >> sent;
        }
    return sent;
}

// Whomever the first one is for.
Task<> send_by_an_interface() {
    for (const char* first : {"127.0.0.1", "224.0.0.251", "10.0.0.9"}) {
        const auto server = must(UdpSocket::open({kLoopback, 0}));
        const auto session =
            must(SystemSockets().open_udp(*IpAddress::parse(first), {.interface_name = "spare"}));
        const uint64_t before = sent_by("spare");
        DatagramBatch batch;
        for (const SocketAddress& to :
             {address(first, 9), address("192.0.2.1", 9), server->local_address()})
            batch.push_back({Buffer::copy_of(as_bytes("a")), to});
        must(co_await session->send(std::move(batch)));
        EXPECT_GT(sent_by("spare"), before) << first;
        EXPECT_TRUE(co_await timeout(10s, server->receive())) << first;
    }
}

TEST(UdpSocket, SendsEachDatagramByItsInterface) {
    const bool is_allowed = in_own_network([] {
        for (const char* link : {"usual", "spare"})
            shell(
                fmt::format("ip link add {0} type veth peer name far-{0} && ip link set {0} up && "
                            "ip link set far-{0} up",
                            link));
        shell("ip addr add 10.0.1.1/24 dev usual && ip addr add 10.0.0.1/24 dev spare");
        shell("ip route add default dev usual && ip route add default dev spare metric 9");
        shell("ip neigh add 192.0.2.1 lladdr 02:00:00:00:00:09 dev spare");
        Runtime().run(send_by_an_interface());
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

Task<> send_when_the_interface_is_gone() {
    const SocketAddress to = address("10.0.0.9", 9);
    const auto session = must(SystemSockets().open_udp(to.ip, {.interface_name = "modem"}));
    for (const bool is_gone : {false, true}) {
        if (is_gone) shell("ip link del modem && ip link add modem type veth");
        DatagramBatch batch;
        batch.push_back({Buffer::copy_of(as_bytes("a")), to});
        EXPECT_EQ((co_await session->send(std::move(batch))).has_value(), !is_gone);
    }
}

TEST(UdpSocket, EndsWithItsInterface) {
    const bool is_allowed = in_own_network([] {
        shell("ip link add modem type veth && ip addr add 10.0.0.1/24 dev modem");
        Runtime().run(send_when_the_interface_is_gone());
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

Task<> send_longer_than_the_way_allows() {
    const auto server = must(UdpSocket::open({kLoopback, 0}));
    const auto client = must(UdpSocket::open({kLoopback, 0}));
    for (const size_t size : {2000, 1000}) {
        DatagramBatch batch;
        for (int i = 0; i < 10; ++i)
            batch.push_back(
                {Buffer::copy_of(as_bytes(std::string(size, 'a'))), server->local_address()});
        must(co_await client->send(std::move(batch)));
        for (size_t got = 0; got < 10;)
            for (const Datagram& datagram : must(co_await timeout(10s, server->receive()))) {
                EXPECT_EQ(datagram.data.size(), size);
                ++got;
            }
    }
}

Task<> send_to_one_behind_a_narrow_way() {
    const auto sender = must(UdpSocket::open(address("0.0.0.0", 0)));
    sender->keep_datagrams_whole();
    const int on = 1;
    const Fd receiver(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    setsockopt(receiver.get(), SOL_UDP, UDP_GRO, &on, sizeof on);
    sockaddr_storage own{};
    const socklen_t size = to_sockaddr({kLoopback, 0}, own);
    EXPECT_EQ(bind(receiver.get(), reinterpret_cast<sockaddr*>(&own), size), 0);
    for (const SocketAddress& to : {address("10.0.0.9", 9), *local_address_of(receiver.get())}) {
        DatagramBatch batch;
        for (int i = 0; i < 10; ++i)
            batch.push_back({Buffer::copy_of(as_bytes(std::string(1400, 'a'))), to});
        must(co_await sender->send(std::move(batch)));
    }
    char together[20'000];
    EXPECT_EQ(recv(receiver.get(), together, sizeof together, 0), 14'000);
}

TEST(UdpSocket, OneNarrowWaySlowsNoOthers) {
    const bool is_allowed = in_own_network([] {
        shell("ip link add narrow type veth && ip addr add 10.0.0.1/24 dev narrow");
        shell("ip link set narrow mtu 1300 up");
        Runtime().run(send_to_one_behind_a_narrow_way());
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

TEST(UdpSocket, LongDatagramsTravelInFragments) {
    const bool is_allowed = in_own_network([] {
        shell("ip link set lo mtu 1500");
        Runtime().run(send_longer_than_the_way_allows());
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

}  // namespace
}  // namespace torvale
