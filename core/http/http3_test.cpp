#include "http/http3.h"

#include <gtest/gtest.h>

#include "async/runtime.h"
#include "quic/testing.h"

namespace torvale::http {
namespace {

using namespace testing;

TEST(Http3, BothEndsSayWhatTheyCanDo) {
    Runtime().run([]() -> Task<> {
        QuicEnds ends;
        ends.listen(ends.server_options("h3"));
        const Http3Settings settings{
            .longest_head = 10'000, .datagrams = true, .extended_connect = true};
        const auto client = must(co_await Http3Client::start(must(co_await ends.dial({}, {"h3"})),
                                                             {.datagrams = true}, ends.scope));
        const auto server = must(co_await ends.listener->accept());
        must(co_await send_settings(server, settings));
        EXPECT_EQ(must(co_await client->server_settings()), settings);

        const auto notices = std::make_shared<PeerNotices>();
        (void)co_await race(PeerNotices::hear(notices, must(co_await server->accept())),
                            notices->wait_for_settings());
        EXPECT_EQ(notices->settings(), Http3Settings{.datagrams = true});
    }());
}

TEST(Http3, ARequestOutlivesItsClient) {
    Runtime().run([]() -> Task<> {
        QuicEnds ends;
        ends.listen(ends.server_options("h3"));
        auto client =
            must(co_await Http3Client::start(must(co_await ends.dial({}, {"h3"})), {}, ends.scope));
        const auto server = must(co_await ends.listener->accept());
        Headers head;
        head.add(":method", "CONNECT");
        const auto request = must(co_await client->request(std::move(head)));
        EXPECT_EQ(request.id, 0);
        client.reset();

        must(co_await server->accept());  // the settings; a strict server now ends the connection
        Http3Stream answer(must(co_await server->accept()));
        EXPECT_EQ(must(co_await answer.receive_fields()).find(":method"), "CONNECT");
        Headers status;
        status.add(":status", "200");
        must(co_await answer.send_fields(std::move(status)));
        Buffer roomy = Buffer::copy_of(as_bytes("in place"), 16);
        must(co_await answer.write_buffer(std::move(roomy)));
        must(co_await answer.write_buffer(Buffer::copy_of(as_bytes(", copied"))));
        must(co_await answer.shutdown());
        EXPECT_EQ(must(co_await request.stream->receive_fields()).find(":status"), "200");
        EXPECT_EQ(co_await read_all(request.stream.get()), "in place, copied");
    }());
}

TEST(Http3, DatagramsNameTheirRequest) {
    for (const size_t room : {0, 8}) {
        Buffer datagram = Buffer::copy_of(as_bytes("data"), room);
        add_request(4 * 300, datagram);
        EXPECT_EQ(as_text(datagram.data()),
                  "\x41\x2c"
                  "data");
        EXPECT_EQ(take_request(datagram), 1200);
        EXPECT_EQ(as_text(datagram.data()), "data");
    }
    Buffer short_one = Buffer::copy_of(as_bytes("\x41"));
    EXPECT_FALSE(take_request(short_one));
}

}  // namespace
}  // namespace torvale::http
