#include "dns/listener.h"

#include <gmock/gmock.h>

#include "async/race.h"
#include "async/runtime.h"
#include "dns/testing.h"
#include "net/stream_reader.h"
#include "net/system_sockets.h"
#include "net/testing.h"
#include "net/udp_socket.h"

namespace torvale {
namespace {

using namespace dns::testing;
using namespace testing;
using namespace std::chrono_literals;

using Message = std::vector<uint8_t>;

// Sends queries back. "slow" takes an hour, "bad" can't be read, "response" is no query.
struct Echo final : DnsWireHandler {
    Task<Result<Message>> answer(Message query, Network, Asker) override {
        const std::string text(as_text(query));
        if (text == "slow") co_await sleep(1h);
        if (text == "bad") co_return fail(ErrorKind::InvalidData);
        if (text == "response") co_return fail(ErrorKind::InvalidInput);
        co_return query;
    }
};

std::shared_ptr<DnsListener> start() {
    auto listener = DnsListener::open("localhost:0");
    while (!listener)  // the port may be free for one of the two protocols only
        listener = DnsListener::open("localhost:0");
    DnsListener::start(*listener, test_scope(), std::make_shared<Echo>(),
                       [](const IpAddress&) { return true; });
    return *listener;
}

std::string frame(std::string_view text) {
    return std::string{char(text.size() >> 8), char(text.size())} + std::string(text);
}

TEST(DnsListener, SlowAnswersHoldUpNobody) {
    Runtime().run([]() -> Task<> {
        const auto listener = start();
        const auto client = must(UdpSocket::open({ip("127.0.0.1"), 0}));
        DatagramBatch batch;
        for (const std::string& text : std::initializer_list<std::string>{
                 "slow", "bad", "one", "response", std::string(513, 'x'), "two"})
            batch.push_back({Buffer::copy_of(as_bytes(text)), listener->address()});
        must(co_await client->send(std::move(batch)));
        std::string got;
        while (got.size() < 6)
            for (const Datagram& datagram : must(co_await client->receive()))
                got += as_text(datagram.data.data());
        EXPECT_EQ(got, "onetwo");

        // Not even more than may wait.
        for (int i = 0; i < 101; ++i) {
            for (int j = 0; j < 100; ++j)
                batch.push_back({Buffer::copy_of(as_bytes("slow")), listener->address()});
            must(co_await client->send(std::exchange(batch, {})));
            co_await sleep(1ms);
        }
        batch.push_back({Buffer::copy_of(as_bytes("three")), listener->address()});
        must(co_await client->send(std::move(batch)));
        const auto last = must(co_await timeout(10s, client->receive()));
        EXPECT_EQ(as_text(last[0].data.data()), "three");
    }());
}

Task<> serve_next(TcpListener* listener, QueryLimits limits) {
    co_await serve_dns(must(co_await listener->accept()), std::make_shared<Echo>(), limits);
}

TEST(DnsListener, ServesAConnectionForAWhile) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto listener = must(TcpListener::open({ip("127.0.0.1"), 0}));
        SystemSockets sockets;
        std::string most, more;
        for (int i = 0; i < 130; ++i)
            (i < 128 ? most : more) += frame("q");
        more = most + more;
        struct Case {
            QueryLimits limits;
            std::string sent, got;
            Clock::duration open_for;
        };
        for (const Case& c :
             {Case{kForAnybody, "", "", 2s},
              Case{kForAnybody, frame("one") + frame("") + frame("response") + frame("two"),
                   frame("one") + frame("two"), 8s},
              Case{kForAnybody, frame("one") + frame("bad") + frame("two"), frame("one"), 0s},
              Case{kForAnybody, more, most, 0s}, Case{kForOwnPrograms, "", "", 10s},
              Case{kForOwnPrograms, more, more, 10s}}) {
            test_scope().spawn(serve_next(listener.get(), c.limits));
            const auto stream = must(co_await sockets.connect_tcp(listener->address(), {}));
            const auto start = Clock::now();
            if (!c.sent.empty()) must(co_await stream->write(as_bytes(c.sent)));
            EXPECT_EQ(co_await read_all(stream.get()), c.got);
            EXPECT_EQ(Clock::now() - start, c.open_for);
        }
    }());
}

}  // namespace
}  // namespace torvale
