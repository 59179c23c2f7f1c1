#include "vpn/stack.h"

#include <gtest/gtest.h>

#include "async/race.h"
#include "async/runtime.h"
#include "async/task_scope.h"
#include "dns/message.h"
#include "net/testing.h"
#include "vpn/resolver.h"

namespace torvale {
namespace {

using namespace testing;
using namespace std::chrono_literals;

const IpAddress kNear = IpAddress::parse("10.0.0.1").value();
const IpAddress kFar = IpAddress::parse("10.0.0.2").value();
const IpAddress kNear6 = IpAddress::parse("fd00::1").value();

// Two hosts at the ends of one tunnel.
struct Tunnel {
    explicit Tunnel(std::chrono::nanoseconds per_byte = {}, std::vector<IpAddress> own = {kNear})
        : near({.addresses = std::move(own)}) {
        scope.spawn_until_cancelled(carry(&near, &far, per_byte));
        scope.spawn_until_cancelled(carry(&far, &near, per_byte));
    }

    static Task<> carry(VpnStack* from, VpnStack* to, std::chrono::nanoseconds per_byte) {
        for (;;) {
            size_t size = 0;
            for (const Buffer& packet : co_await from->packets_to_send()) {
                to->receive(packet.data());
                size += packet.data().size();
            }
            if (per_byte.count()) co_await sleep(size * per_byte);
        }
    }

    Task<> end() {
        scope.token().cancel();
        co_await tracker->close_and_wait();
    }

    VpnStack near;
    VpnStack far{{.addresses = {kFar}}};
    std::shared_ptr<TaskTracker> tracker = std::make_shared<TaskTracker>();
    TaskScope scope{Loop::here(), tracker, Token()};
};

Task<> echo(std::unique_ptr<Stream> stream) {
    for (;;) {
        Buffer data = must(co_await stream->read());
        if (data.empty()) break;
        must(co_await stream->write_buffer(std::move(data)));
    }
    must(co_await stream->shutdown());
}

Task<> write_and_end(Stream* stream, std::string data) {
    must(co_await stream->write(as_bytes(data)));
    must(co_await stream->shutdown());
}

TEST(VpnStack, MakesStreamsOfPackets) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Tunnel tunnel;
        tunnel.far.listen(7, [scope = tunnel.scope](std::unique_ptr<Stream> stream, SocketAddress) {
            scope.spawn_until_cancelled(echo(std::move(stream)));
        });
        const auto stream = must(co_await tunnel.near.connect({kFar, 7}));
        std::string sent(5'000'000, 0);
        for (size_t i = 0; i < sent.size(); ++i)
            sent[i] = static_cast<char>(i * 2654435761u >> 20);
        tunnel.scope.spawn(write_and_end(stream.get(), sent));
        std::string got;
        for (;;) {
            const Buffer data = must(co_await stream->read());
            if (data.empty()) break;
            got += as_text(data.data());
        }
        EXPECT_TRUE(got == sent);

        const auto refused = co_await tunnel.near.connect({kFar, 8});
        EXPECT_EQ(refused.error().kind, ErrorKind::ConnectionRefused);
        const auto nowhere = co_await tunnel.near.connect({IpAddress::parse("fd00::1").value(), 8});
        EXPECT_EQ(nowhere.error().kind, ErrorKind::AddressNotAvailable);
        co_await tunnel.end();
    }());
}

// "late.test" and "failing.test" have an IPv6 address, too. That of the first comes late, and the
// first question for the other's IPv4 address fails. That "late4.test" has none is said late, too.
Task<> answer_questions(std::unique_ptr<PacketSession>* out, IpAddress address, int* questions) {
    for (bool has_failed = false;;) {
        DatagramBatch batch = must(co_await (*out)->receive());
        for (Datagram& datagram : batch) {
            const dns::Message query = must(dns::decode(datagram.data.data()));
            const dns::Question& question = query.questions[0];
            const std::string name = question.name.text();
            dns::Message answer = dns::respond(query, dns::Code::NoError);
            if (question.type == dns::Type::A)
                answer.answers = {dns::address_record(question.name, address, 60)};
            else if (name != "example.test" && name != "late4.test")
                answer.answers = {dns::address_record(question.name, kNear6, 60)};
            if (question.type == dns::Type::A && name == "failing.test" &&
                !std::exchange(has_failed, true))
                answer = dns::respond(query, dns::Code::ServerFailure);
            if (question.type == dns::Type::Aaaa && name.starts_with("late")) co_await sleep(200ms);
            datagram.data = Buffer::copy_of(dns::encode(answer));
            ++*questions;
            DatagramBatch one;
            one.push_back(std::move(datagram));
            must(co_await (*out)->send(std::move(one)));
        }
    }
}

TEST(VpnStack, CarriesDatagramsAndLooksNamesUpInside) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Tunnel tunnel({}, {kNear, kNear6});
        auto server = must(tunnel.far.open_udp());
        auto client = must(tunnel.near.open_udp());

        // The server learns of the client first: ports are not chosen.
        SocketAddress server_address{kFar, 0};
        DatagramBatch batch;
        for (uint32_t port = 32768; port < 61000; ++port)
            batch.push_back({Buffer::copy_of(as_bytes(std::to_string(port))),
                             SocketAddress{kFar, static_cast<uint16_t>(port)}});
        batch.push_back({Buffer::take(0), SocketAddress{IpAddress::parse("::2").value(), 1}});
        must(co_await client->send(std::move(batch)));
        const DatagramBatch found = must(co_await server->receive());
        EXPECT_EQ(found.size(), 1u);
        server_address.port =
            static_cast<uint16_t>(std::stoi(std::string(as_text(found[0].data.data()))));

        int questions = 0;
        const IpAddress address = IpAddress::parse("192.0.2.7").value();
        tunnel.scope.spawn_until_cancelled(answer_questions(&server, address, &questions));
        const std::shared_ptr<VpnStack> stack(&tunnel.near, [](auto*) {});
        const auto resolver = make_vpn_resolver(stack, {{server_address}}, tunnel.scope);
        for (const char* name : {"example.test", "EXAMPLE.test"}) {
            const auto answer = must(co_await resolver->resolve_host(name, IpStrategy::Ipv4, {}));
            EXPECT_EQ(answer.v4, std::vector{address});
        }
        EXPECT_EQ(questions, 1);
        for (int i = 0; i < 3; ++i) {
            must(co_await resolver->resolve_host("example.test", IpStrategy::Dual, {}));
            EXPECT_EQ(questions, 2);  // there is no IPv6 address
        }
        co_await sleep(60s);
        must(co_await resolver->resolve_host("example.test", IpStrategy::Dual, {}));
        EXPECT_EQ(questions, 4);

        for (const char* name : {"late.test", "failing.test"}) {
            const auto find = [&] { return resolver->resolve_host(name, IpStrategy::Dual, {}); };
            const ResolvedAddresses part = must(co_await find());
            EXPECT_EQ(part.v4.size() + part.v6.size(), 1u) << name;
            co_await sleep(6s);
            const ResolvedAddresses whole = must(co_await find());
            EXPECT_EQ(whole.v4.size() + whole.v6.size(), 2u) << name;
        }
        questions = 0;
        for (int i = 0; i < 9; ++i) {
            must(co_await resolver->resolve_host("late4.test", IpStrategy::Dual, {}));
            co_await sleep(3s);
        }
        EXPECT_EQ(questions, 2);
        co_await tunnel.end();
    }());
}

TEST(VpnStack, LetsAllHaveTheirTurnOnASlowLine) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Tunnel tunnel(400ns);
        tunnel.far.listen(7, [scope = tunnel.scope](std::unique_ptr<Stream> stream, SocketAddress) {
            scope.spawn_until_cancelled(echo(std::move(stream)));
        });
        tunnel.far.listen(8, [scope = tunnel.scope](std::unique_ptr<Stream> stream, SocketAddress) {
            scope.spawn_until_cancelled([](std::unique_ptr<Stream> stream) -> Task<> {
                while (!must(co_await stream->read()).empty())
                    ;
            }(std::move(stream)));
        });
        for (int i = 0; i < 5; ++i)
            tunnel.scope.spawn_until_cancelled([](std::unique_ptr<Stream> stream) -> Task<> {
                const std::vector<uint8_t> data(100'000);
                while (co_await stream->write(data))
                    ;
            }(must(co_await tunnel.near.connect({kFar, 8}))));
        for (int i = 0; i < 2; ++i)
            tunnel.scope.spawn_until_cancelled([](std::unique_ptr<PacketSession> flood) -> Task<> {
                const std::vector<uint8_t> data(1000);
                for (;;) {
                    DatagramBatch batch;
                    for (int j = 0; j < 64; ++j)
                        batch.push_back({Buffer::copy_of(data), SocketAddress{kFar, 9}});
                    must(co_await flood->send(std::move(batch)));
                }
            }(must(tunnel.near.open_udp())));
        for (int i = 0; i < 5; ++i) {
            co_await sleep(1s);
            const auto began = Clock::now();
            const auto stream = must(co_await tunnel.near.connect({kFar, 7}));
            must(co_await stream->write(as_bytes("hi")));
            EXPECT_EQ(as_text(must(co_await stream->read()).data()), "hi");
            EXPECT_LT(Clock::now() - began, 1s);
        }
        co_await tunnel.end();
    }());
}

TEST(VpnStack, SendsWithAnyMtu) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        for (const size_t mtu : {0, 24, 40}) {
            VpnStack stack({.addresses = {kNear}, .mtu = mtu});
            const auto session = must(stack.open_udp());
            DatagramBatch batch;
            batch.push_back({Buffer::copy_of(as_bytes("hello")), SocketAddress{kFar, 7}});
            must(co_await timeout(1s, session->send(std::move(batch))));
            EXPECT_EQ((co_await stack.packets_to_send()).size(), 1u) << mtu;
        }
    }());
}

TEST(VpnStack, FailsWhatItLeavesBehind) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        auto stack = std::make_unique<VpnStack>(VpnStack::Settings{.addresses = {kNear}});
        const auto session = must(stack->open_udp());
        const auto tracker = std::make_shared<TaskTracker>();
        TaskScope(Loop::here(), tracker, Token()).spawn([](PacketSession* session) -> Task<> {
            EXPECT_EQ((co_await session->receive()).error().kind, ErrorKind::NotConnected);
        }(session.get()));
        co_await sleep(1ms);
        stack.reset();
        co_await tracker->close_and_wait();
        EXPECT_EQ((co_await session->send({})).has_value(), true);
    }());
}

}  // namespace
}  // namespace torvale
