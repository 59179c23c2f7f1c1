#include <fcntl.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <exception>
#include <map>
#include <set>

#include "async/race.h"
#include "async/runtime.h"
#include "async/task_scope.h"
#include "base/big_endian.h"
#include "dns/message.h"
#include "net/accept.h"
#include "net/tcp_listener.h"
#include "net/testing.h"
#include "netstack/checksum.h"
#include "netstack/ip.h"
#include "tailnet-node/coordinator.h"
#include "tailnet-node/small_host.h"

namespace torvale::tailnet {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using torvale::testing::must;

constexpr const char* kAuthKey = "let me in";
constexpr auto kPatience = 60s;

struct Network {
    std::shared_ptr<TcpListener> listener =
        must(TcpListener::open({{IpAddress::Family::V4, {127, 0, 0, 1}}, 0}));
    Coordinator coordinator{{.url = "http://" + listener->address().text(),
                             .auth_key = kAuthKey,
                             .domain = "lab.test",
                             .records = {{"printer.lab.test", "192.168.7.7"}}}};

    Settings settings(std::string name) const {
        return {.hostname = std::move(name),
                .auth_key = kAuthKey,
                .control_url = "http://localhost:" + std::to_string(listener->address().port),
                .state_in_memory = true,
                .ephemeral = true};
    }
};

// Runs a test with a network that is there until all its connections have ended.
Task<> with_network(Task<> (*test)(Network*)) {
    Network network;
    const auto tracker = std::make_shared<TaskTracker>();
    const TaskScope scope(Loop::here(), tracker, Token());
    scope.spawn_until_cancelled(
        accept_from(network.listener, [&](std::unique_ptr<TcpStream> client) {
            scope.spawn_until_cancelled(http::serve_connection(
                std::move(client),
                [&](http::Request* request) { return network.coordinator.answer(request); }));
        }));
    std::exception_ptr failure;
    try {
        must(co_await timeout(kPatience, test(&network)));
    } catch (...) {
        failure = std::current_exception();
    }
    scope.token().cancel();
    co_await tracker->close_and_wait();
    if (failure) std::rethrow_exception(failure);
}

struct Computer {
    explicit Computer(const Settings& settings)
        : host(settings, [this](NodeEvent event, std::string_view text) {
              heard[event] = text;
              news.wake_all();
          }) {}

    Task<> until_told(NodeEvent event, std::string text) {
        while (heard[event].find(text) == std::string::npos)
            co_await news.wait();
    }
    // Up, and so many others too.
    Task<> until_among(size_t others) {
        co_await until_told(NodeEvent::Addresses, "ipv4");
        while (netmap().peers.size() < others)
            co_await news.wait();
        const auto own =
            must(json::read<std::map<std::string, std::string>>(heard[NodeEvent::Addresses]));
        address = *IpAddress::parse(own.at("ipv4"));
    }
    Netmap netmap() { return must(json::read<Netmap>(heard[NodeEvent::Netmap])); }

    std::map<NodeEvent, std::string> heard;  // the last of each kind
    WaitList news;
    IpAddress address;
    SmallHost host;
};

// Carries a number and nothing else that makes sense.
Buffer numbered_packet(const IpAddress& from, const IpAddress& to, uint64_t number) {
    constexpr size_t kPayload = 1000;
    const size_t header = netstack::ip_header_size(from);
    Buffer packet = Buffer::take(header + kPayload);
    const auto bytes = packet.append(header + kPayload);
    netstack::write_ip_header(bytes, from, to, netstack::kUdp, kPayload);
    std::ranges::fill(bytes.subspan(header), uint8_t(number));
    write_big_endian(number, bytes.subspan(header, 8));
    return packet;
}

Task<> read_number(Computer* at, std::set<uint64_t>* numbers) {
    return at->host.receive([numbers](Bytes packet) {
        const Bytes payload = packet.subspan(20);
        const auto number = big_endian<uint64_t>(payload.first(8));
        EXPECT_EQ(payload.size(), 1000u);
        EXPECT_TRUE(std::ranges::all_of(payload.subspan(8),
                                        [&](uint8_t byte) { return byte == uint8_t(number); }));
        numbers->insert(number);
    });
}

// Sends packets in small groups, and each again until it has come.
Task<> send_all(Computer* from, Computer* to, uint64_t count) {
    std::set<uint64_t> arrived;
    for (uint64_t first = 0; first < count; first += 50) {
        while (arrived.size() < std::min(first + 50, count)) {
            std::vector<Buffer> packets;
            for (uint64_t number = first; number < std::min(first + 50, count); ++number)
                if (!arrived.contains(number))
                    packets.push_back(numbered_packet(from->address, to->address, number));
            co_await from->host.send(std::move(packets));
            while (arrived.size() < std::min(first + 50, count) &&
                   co_await timeout(200ms, read_number(to, &arrived))) {
            }
        }
    }
}

Task<std::string> visit(std::string url) {
    const auto address = must(http::Url::parse(url));
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in to{AF_INET, htons(address.port), {htonl(INADDR_LOOPBACK)}, {}};
    EXPECT_EQ(connect(fd, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
    fcntl(fd, F_SETFL, O_NONBLOCK);
    TcpStream stream(fd);
    const std::string request = "GET " + address.path + " HTTP/1.0\r\nHost: localhost\r\n\r\n";
    must(co_await stream.write(as_bytes(request)));
    co_return co_await torvale::testing::read_all(&stream);
}

TEST(NodeLibrary, CarriesPacketsBothWaysWhileItsHostTakesNewAddresses) {
    Runtime().run(with_network([](Network* network) -> Task<> {
        Computer one(network->settings("one")), other(network->settings("other"));
        co_await one.until_among(1);
        co_await other.until_among(1);
        const auto reset_often = [](Computer* computer) -> Task<Result<>> {
            for (int times = 0; times < 150; ++times) {
                computer->host.reset();
                co_await sleep(2ms);
            }
            co_return Result<>{};
        };
        const auto talk = [](Computer* a, Computer* b) -> Task<Result<>> {
            co_await send_all(a, b, 5000);
            co_return Result<>{};
        };
        must(co_await try_both(try_both(talk(&one, &other), talk(&other, &one)),
                               try_both(reset_often(&one), reset_often(&other))));
    }));
}

TEST(NodeLibrary, HoldsPacketsBackWhileItsHostIsBusyAndStopsDuringTraffic) {
    Runtime().run(with_network([](Network* network) -> Task<> {
        Computer source(network->settings("source"));
        for (int round = 0; round < 5; ++round) {
            Computer sink(network->settings("sink"));
            co_await sink.until_among(1);
            co_await source.until_told(NodeEvent::Netmap, sink.address.text());
            co_await source.until_among(1);
            const auto flood = [](Computer* from, const Computer* to) -> Task<Result<>> {
                for (uint64_t number = 0;; number += 100) {
                    std::vector<Buffer> packets;
                    for (uint64_t i = 0; i < 100; ++i)
                        packets.push_back(numbered_packet(from->address, to->address, number + i));
                    co_await from->host.send(std::move(packets));
                    co_await Yield{};
                }
            };
            const auto take = [](Computer* at) -> Task<Result<>> {
                co_await sleep(100ms);  // the ring is full now
                std::set<uint64_t> numbers;
                while (numbers.size() < 3000)
                    co_await read_number(at, &numbers);
                co_return Result<>{};
            };
            (void)co_await race(take(&sink), flood(&source, &sink));
        }
    }));
}

TEST(NodeLibrary, BelievesNoPacketFromAnotherMachinesAddress) {
    Runtime().run(with_network([](Network* network) -> Task<> {
        Computer one(network->settings("one")), other(network->settings("other"));
        co_await one.until_among(1);
        co_await other.until_among(1);
        const auto stranger = *IpAddress::parse("100.64.0.77");
        std::vector<Buffer> packets;
        packets.push_back(numbered_packet(stranger, other.address, 1));
        packets.push_back(numbered_packet(one.address, other.address, 2));
        co_await one.host.send(std::move(packets));
        std::set<uint64_t> numbers;
        co_await read_number(&other, &numbers);
        EXPECT_THAT(numbers, ElementsAre(2));
    }));
}

TEST(NodeLibrary, CutsLargePacketsAsNetworkCardsDo) {
    Runtime().run(with_network([](Network* network) -> Task<> {
        Computer one(network->settings("one")), other(network->settings("other"));
        co_await one.until_among(1);
        co_await other.until_among(1);

        constexpr size_t kTcp = 20, kPayload = 2500;
        constexpr uint32_t kSequence = 0xFFFFFF00;
        constexpr uint8_t kFinPushAck = 0x19, kAck = 0x10;
        Buffer large = Buffer::take(20 + kTcp + kPayload);
        const auto bytes = large.append(20 + kTcp + kPayload);
        netstack::write_ip_header(bytes, one.address, other.address, netstack::kTcp,
                                  kTcp + kPayload);
        const auto tcp = bytes.subspan(20);
        std::ranges::fill(tcp, 0);
        write_big_endian(kSequence, tcp.subspan(4, 4));
        tcp[12] = 5 << 4;
        tcp[13] = kFinPushAck;
        tcp[16] = 99;  // a sum that is still to be completed
        for (size_t i = 0; i < kPayload; ++i)
            tcp[kTcp + i] = uint8_t(i * 7);

        std::vector<Buffer> packets;
        packets.push_back(std::move(large));
        co_await one.host.send(std::move(packets), 1200);
        std::vector<size_t> sizes;
        std::vector<uint8_t> payload, flags;
        while (payload.size() < kPayload)
            co_await other.host.receive([&](Bytes packet) {
                const auto read = netstack::read_ip(packet);  // checks the header's sum
                const auto& segment = std::get<netstack::IpPacket>(read).payload;
                netstack::Checksum sum;
                sum.add_pseudo_header(one.address, other.address, netstack::kTcp, segment.size());
                sum.add(segment);
                EXPECT_EQ(sum.folded(), 0xFFFF);
                EXPECT_EQ(big_endian<uint32_t>(segment.subspan(4, 4)),
                          uint32_t(kSequence + payload.size()));
                flags.push_back(segment[13]);
                sizes.push_back(segment.size() - kTcp);
                payload.insert(payload.end(), segment.begin() + kTcp, segment.end());
            });
        EXPECT_THAT(sizes, ElementsAre(1200, 1200, 100));
        EXPECT_THAT(flags, ElementsAre(kAck, kAck, kFinPushAck));
        size_t right = 0;
        while (right < kPayload && payload[right] == uint8_t(right * 7))
            ++right;
        EXPECT_EQ(right, kPayload);
    }));
}

TEST(NodeLibrary, JoinsByLinkWithoutTheRightKeyAndLeaves) {
    Runtime().run(with_network([](Network* network) -> Task<> {
        Settings settings = network->settings("guest");
        settings.auth_key = "wrong";
        Computer guest(settings);
        co_await guest.until_told(NodeEvent::Login, "ready");
        const auto login =
            must(json::read<std::map<std::string, std::string>>(guest.heard[NodeEvent::Login]));
        co_await guest.until_told(NodeEvent::Netmap, "NeedsLogin");
        EXPECT_FALSE(guest.netmap().self);
        EXPECT_THAT(co_await visit(login.at("url") + "x"), HasSubstr("404"));
        EXPECT_THAT(co_await visit(login.at("url")), HasSubstr("guest has joined lab.test"));
        co_await guest.until_among(0);

        EXPECT_EQ((co_await guest.host.request(R"({"op":"logout"})")).status, 0);
        co_await guest.until_told(NodeEvent::Login, "idle");
        co_await guest.until_told(NodeEvent::Netmap, "NeedsLogin");
        EXPECT_EQ((co_await guest.host.request(R"({"op":"login"})")).status, 0);
        co_await guest.until_told(NodeEvent::Login, "ready");
        EXPECT_NE(guest.heard[NodeEvent::Login].find("/login/"), std::string::npos);
    }));
}

TEST(NodeLibrary, AnswersItsHost) {
    Runtime().run(with_network([](Network* network) -> Task<> {
        Settings settings = network->settings("exit");
        settings.exit_option = true;
        Computer one(network->settings("one")), exit(settings);
        co_await one.until_among(1);
        co_await exit.until_among(1);

        const struct {
            const char* name;
            dns::Type type;
            dns::Code code;
            std::string answer;
        } questions[] = {
            {"exit.lab.test", dns::Type::A, dns::Code::NoError, exit.address.text()},
            {"EXIT.lab.test.", dns::Type::Txt, dns::Code::NoError, ""},
            {"printer.lab.test", dns::Type::A, dns::Code::NoError, "192.168.7.7"},
            {"missing.lab.test", dns::Type::A, dns::Code::NameError, ""},
            {"example.org", dns::Type::A, dns::Code::Refused, ""},
        };
        for (const auto& [name, type, code, answer] : questions) {
            const auto query = *dns::make_query(name, type);
            const auto reply = co_await one.host.query(dns::encode(query));
            const auto message = must(dns::decode(as_bytes(reply.text)));
            EXPECT_EQ(message.id, query.id);
            EXPECT_EQ(message.code, code) << name;
            const auto found = dns::addresses_in(message.answers);
            EXPECT_EQ(found.empty() ? "" : found[0].text(), answer) << name;
        }

        const auto ask = [&](std::string text) { return one.host.request(std::move(text)); };
        const std::string ping = R"({"op":"ping","timeout_ms":20000,"addr":")";
        EXPECT_THAT((co_await ask(ping + exit.address.text() + "\"}")).text,
                    HasSubstr(R"("endpoint":"127.0.0.1:)"));
        EXPECT_EQ((co_await ask(ping + "100.64.0.99\"}")).status, 1);
        EXPECT_EQ((co_await ask(R"({"op":"traffic"})")).text,
                  R"([{"id":")" + one.netmap().peers[0].id + R"(","rx":0,"tx":0}])");
        EXPECT_THAT((co_await ask(R"({"op":"set_exit_node","exit_node":"nobody"})")).text,
                    HasSubstr("no exit node"));
        EXPECT_EQ((co_await ask(R"({"op":"set_exit_node","exit_node":"exit"})")).status, 0);
        co_await one.until_told(NodeEvent::Netmap, R"("exit_node":"exit")");
        EXPECT_EQ((co_await ask("{")).status, 1);

        const auto far = *IpAddress::parse("203.0.113.7");
        std::vector<Buffer> packets;
        packets.push_back(numbered_packet(one.address, far, 5));
        co_await one.host.send(std::move(packets));
        std::set<uint64_t> numbers;
        co_await read_number(&exit, &numbers);
        EXPECT_THAT(numbers, ElementsAre(5));
    }));
}

TEST(NodeLibrary, RefusesCoordinatorsElsewhere) {
    Runtime().run([]() -> Task<> {
        for (const char* url :
             {"", "http://192.0.2.1:80", "https://127.0.0.1", "http://example.org"})
            EXPECT_THROW(SmallHost({.control_url = url, .state_in_memory = true}, nullptr),
                         std::runtime_error)
                << url;
        co_return;
    }());
}

}  // namespace
}  // namespace torvale::tailnet
