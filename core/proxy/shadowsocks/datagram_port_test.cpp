#include "proxy/shadowsocks/datagram_port.h"

#include <gtest/gtest.h>

#include "proxy/shadowsocks/packet.h"
#include "server/testing.h"

namespace torvale::shadowsocks {
namespace {

using namespace std::chrono_literals;
using namespace torvale::testing;

const Address kPeer = SocketAddress{*IpAddress::parse("192.0.2.1"), 53};

struct NoAnswers final : PacketSession {
    Task<Result<>> send(DatagramBatch) override { return Result<>{}; }
    Task<Result<DatagramBatch>> receive() override { return fail(ErrorKind::Unsupported); }
};

struct Listener {
    Listener(std::string_view method, std::string_view password, std::vector<Credential> users)
        : handler(serve_packets(std::make_shared<const Users>(
                                    must(Users::read(*must(find_method(method)), password, users))),
                                ServerSupplies{.kept = std::make_shared<KeptStates>()})) {}

    // Whether the datagram goes on.
    bool takes(Buffer datagram, const char* ip, uint16_t port) {
        const size_t before = tunnel->seen.size();
        DatagramBatch batch;
        batch.push_back({std::move(datagram), SocketAddress{*IpAddress::parse(ip), port}});
        handler->handle(std::move(batch), {}, socket, context);
        return tunnel->seen.size() > before;
    }

    const TaskScope scope{Loop::here(), std::make_shared<TaskTracker>(), Token()};
    const std::shared_ptr<FakeTunnel> tunnel = std::make_shared<FakeTunnel>(scope, echo);
    const std::shared_ptr<const ServerContext> context =
        std::make_shared<ServerContext>(scope, tunnel, InboundInfo());
    const std::shared_ptr<PacketSession> socket = std::make_shared<NoAnswers>();
    const std::shared_ptr<PacketHandler> handler;
};

TEST(DatagramPort, SpendsLittleOnStrangers) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        std::vector<Credential> users;
        for (int i = 0; i < 1000; ++i)
            users.push_back({"user", std::to_string(i)});
        Listener listener("aes-128-gcm", "", users);
        const auto say = [&, key = must(read_key(*must(find_method("aes-128-gcm")), "999"))] {
            Buffer datagram = Buffer::copy_of(as_bytes("hello"));
            must(seal_packet(*key, kPeer, datagram));
            return datagram;
        };
        EXPECT_TRUE(listener.takes(say(), "10.0.0.1", 1));
        for (uint16_t port = 1000; port < 1300; ++port)
            EXPECT_FALSE(
                listener.takes(Buffer::copy_of(std::vector<uint8_t>(100)), "10.0.0.2", port));
        EXPECT_FALSE(listener.takes(say(), "10.0.0.3", 1));
        EXPECT_TRUE(listener.takes(say(), "10.0.0.1", 2)) << "who is known comes in all the same";
        co_await sleep(1s);
        EXPECT_TRUE(listener.takes(say(), "10.0.0.3", 1));
    }());
}

TEST(DatagramPort, LeavesRoomForOtherUsers) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const std::string server = std::string(22, 'A') + "==";
        const std::string keys[] = {std::string(21, 'B') + "A==", std::string(21, 'C') + "A=="};
        const std::string_view method = "2022-blake3-aes-128-gcm";
        Listener listener(method, server, {{"a", keys[0]}, {"b", keys[1].substr(0, 22)}});
        const auto begins_session = [&](const std::string& key) {
            const auto client =
                must(read_client_keys(*must(find_method(method)), server + ":" + key));
            Buffer datagram = Buffer::copy_of(as_bytes("hello"));
            must(PacketSender(std::make_shared<const PacketKey>(client.own), 1, client.identities)
                     .seal({}, kPeer, datagram));
            return listener.takes(std::move(datagram), "10.0.0.1", 1);
        };
        size_t count = 0;
        while (count < 20'000 && begins_session(keys[0]))
            ++count;
        EXPECT_GE(count, 8000u);
        EXPECT_TRUE(begins_session(keys[1]));

        // It is forgotten, but its flow may still be answered.
        const Token closed = listener.tunnel->last_client.association->closed;
        co_await sleep(301s);
        EXPECT_TRUE(begins_session(keys[0]));
        EXPECT_FALSE(closed.is_cancelled());
    }());
}

}  // namespace
}  // namespace torvale::shadowsocks
