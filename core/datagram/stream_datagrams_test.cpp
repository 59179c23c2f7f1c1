#include "datagram/stream_datagrams.h"

#include <gtest/gtest.h>

#include "async/task_scope.h"
#include "datagram/mux_stream.h"
#include "net/pipe.h"
#include "net/testing.h"

namespace torvale {
namespace {

using namespace testing;

const Address kName = Address::from_host_port("a.test", 53);
const Address kIp = Address::from_host_port("192.0.2.1", 443);

TEST(StreamDatagrams, CarriesThemInOrderWithTheirPeers) {
    Runtime().run([]() -> Task<> {
        auto [near, far] = socket_pair();
        StreamDatagrams a(std::move(near), std::make_unique<AddressedFraming>(kSocksAddrCodec));
        StreamDatagrams b(std::move(far), std::make_unique<AddressedFraming>(kSocksAddrCodec));
        const std::string large(65535, 'x');
        DatagramBatch batch;
        const Address unwritable = DomainAddress{std::string(256, 'a'), 1};
        for (const auto& [text, peer] : {std::pair{std::string("one"), kName},
                                         {"lost", unwritable},
                                         {"", kIp},
                                         {large, kIp},
                                         {"last", kName}})
            batch.push_back({Buffer::copy_of(as_bytes(text)), peer});
        const auto tracker = std::make_shared<TaskTracker>();
        TaskScope(Loop::here(), tracker, Token())
            .spawn([](StreamDatagrams* to, DatagramBatch batch) -> Task<> {
                must(co_await to->send(std::move(batch)));
            }(&a, std::move(batch)));
        DatagramBatch got;
        while (got.size() < 4)
            for (Datagram& datagram : must(co_await b.receive()))
                got.push_back(std::move(datagram));
        co_await tracker->close_and_wait();
        EXPECT_EQ(as_text(got[0].data.data()), "one");
        EXPECT_EQ(got[0].peer, kName);
        EXPECT_EQ(got[1].data.size(), 0u);
        EXPECT_TRUE(as_text(got[2].data.data()) == large);
        EXPECT_EQ(got[2].peer, kIp);
        EXPECT_EQ(as_text(got[3].data.data()), "last");
    }());
}

TEST(StreamDatagrams, ReadsFramesInPiecesAndGivesWhatCameBeforeAFault) {
    Runtime().run([]() -> Task<> {
        constexpr std::string_view kFrames(
            "\x01\xc0\x00\x02\x01\x01\xbb\x00\x02hi"
            "\x09\x00\x00\x00\x00\x00\x00\x00\x00",
            20);
        for (const size_t piece : {1, 7, 20}) {
            StreamDatagrams session(std::make_unique<ScriptedStream>(kFrames, piece),
                                    std::make_unique<AddressedFraming>(kSocksAddrCodec));
            const DatagramBatch batch = must(co_await session.receive());
            EXPECT_EQ(as_text(batch.at(0).data.data()), "hi");
            EXPECT_EQ(batch[0].peer, kIp);
            EXPECT_EQ((co_await session.receive()).error().kind, ErrorKind::InvalidData);
        }
        StreamDatagrams cut(std::make_unique<ScriptedStream>(std::string_view("\x00\x05hel", 5)),
                            std::make_unique<SinglePeerFraming>(kIp));
        EXPECT_EQ((co_await cut.receive()).error().kind, ErrorKind::UnexpectedEof);
    }());
}

// One stream in frames: the first bytes open it, and only its own mark is its end.
TEST(MuxStream, CarriesOneStreamInFrames) {
    Runtime().run([]() -> Task<> {
        using namespace std::string_literals;
        const std::string opening("\0\x0c\0\0\1\0\1\0\0\1\x7f\0\0\1", 14), end("\0\4\0\0\3\0", 6);
        auto [near, far] = make_pipe();
        MuxStream stream(std::move(near));
        must(co_await stream.write(as_bytes("hello")));
        const std::string first = opening + "\0\4\0\0\2\1\0\5hello"s;
        EXPECT_EQ(co_await read_all(far.get(), first.size()), first);
        must(co_await far->write(as_bytes("\0\4\0\0\4\0"s + "\0\4\0\7\2\1\0\3yes"s + end)));
        EXPECT_EQ(co_await read_all(&stream), "yes");
        must(co_await stream.shutdown());
        EXPECT_EQ(co_await read_all(far.get()), end);

        auto [silent, peer] = make_pipe();
        MuxStream unused(std::move(silent));
        must(co_await unused.shutdown());
        EXPECT_EQ(co_await read_all(peer.get()), opening + end);
        peer.reset();
        EXPECT_FALSE(co_await unused.read());
    }());
}

}  // namespace
}  // namespace torvale
