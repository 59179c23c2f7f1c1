#include "transport/websocket.h"

#include <gtest/gtest.h>

#include "async/race.h"
#include "net/pipe.h"
#include "net/testing.h"

namespace torvale::websocket {
namespace {

using namespace std::chrono_literals;
using testing::must;
using testing::socket_pair;

TEST(WebSocket, CarriesAllLengthsBetweenBothRoles) {
    Runtime().run([]() -> Task<> {
        for (const Role role : {Role::Client, Role::Server}) {
            auto [near, far] = socket_pair();
            const Role other = role == Role::Client ? Role::Server : Role::Client;
            WebSocketStream sender(std::move(near), role), receiver(std::move(far), other);
            for (const size_t length : {1, 125, 126, 65'535, 65'536, 300'000}) {
                std::string text(length, 0);
                for (size_t i = 0; i < length; ++i)
                    text[i] = char(i * 7);
                auto both = co_await race(testing::read_all(&receiver, length),
                                          [](Stream* to, std::string text) -> Task<> {
                                              must(co_await to->write(as_bytes(text)));
                                              co_await sleep(10s);
                                          }(&sender, text));
                EXPECT_TRUE(std::get<0>(both) == text) << length;
            }
            must(co_await sender.shutdown());
            EXPECT_TRUE(must(co_await receiver.read()).empty());
            EXPECT_TRUE(must(co_await sender.read()).empty());  // the answer to the close
            EXPECT_EQ((co_await receiver.write(as_bytes("x"))).error().kind, ErrorKind::BrokenPipe);
        }
    }());
}

TEST(WebSocket, ReadsWhatAnotherSideSends) {
    struct Case {
        std::string bytes;
        std::string read;
        std::string answered;
        std::string error;
    };
    const std::string ping("\x89\x02hi", 4), pong("\x8a\x02hi", 4), close("\x88\x02\x03\xe8", 4);
    const Case cases[] = {
        {std::string("\x81\x85\x37\xfa\x21\x3d\x7f\x9f\x4d\x51\x58", 11), "Hello", "", ""},
        {"\x01\x03Hel" + ping + "\x80\x02lo", "Hello", pong, ""},  // a ping between two parts
        {std::string("\x82\x00", 2) + std::string("\x82\x7e\x00\x01x", 5), "x", "", ""},
        {std::string("\x83\x02??") + "\x81\x01x" + close + "\x81\x01y", "x", close, ""},
        {"\x89\x7e", "", "", "early eof"},
        {std::string("\x89\x7e\x00\x7e", 4), "", "", "oversized control frame"},
        {std::string("\x82\x7f\x80", 3) + std::string(7, 0), "", "",
         "frame length has the high bit set"},
        {"\x81\x05Hel", "Hel", "", "early eof"}};
    for (const Case& c : cases)
        Runtime().run([](const Case* c) -> Task<> {
            auto [near, far] = socket_pair();
            must(co_await far->write(as_bytes(c->bytes)));
            must(co_await far->shutdown());
            std::pair<std::string, std::string> heard;
            {
                WebSocketStream stream(std::move(near), Role::Server);
                heard = co_await testing::read_until_error(&stream);
            }
            const auto& [read, error] = heard;
            EXPECT_EQ(read, c->read);
            EXPECT_EQ(error, c->error);
            EXPECT_EQ(co_await testing::read_all(far.get()), c->answered);
        }(&c));
}

TEST(WebSocket, ReadsOnWhileItsUploadIsStuck) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        auto [near, far] = make_pipe();
        WebSocketStream stream(std::move(near), Role::Server);
        const auto talk = [](WebSocketStream* stream, Stream* far) -> Task<std::string> {
            co_await sleep(1s);
            must(co_await far->write(as_bytes("\x89\x02no\x89\x02hi\x81\x01x")));
            EXPECT_EQ(as_text(must(co_await timeout(1s, stream->read())).data()), "x");
            co_return co_await testing::read_all(far, 4 + 60'000 + 4);
        };
        const std::string upload(60'000, 'u');
        const auto say = [](WebSocketStream* stream, const std::string* upload) -> Task<> {
            must(co_await stream->write(as_bytes(*upload)));
            co_await Token().wait();
        };
        const auto said = co_await race(talk(&stream, far.get()), say(&stream, &upload));
        EXPECT_TRUE(std::get<0>(said).ends_with("u\x8a\x02hi"));
    }());
}

TEST(WebSocket, LetsOthersHaveTheirTurnWhilePingsCome) {
    Runtime().run([]() -> Task<> {
        auto [near, far] = make_pipe();
        std::string frames;
        for (int i = 0; i < 1000; ++i)
            frames += std::string_view("\x89\0", 2);
        must(co_await far->write(as_bytes(frames + "\x81\x01x")));
        WebSocketStream stream(std::move(near), Role::Server);
        const auto turn = []() -> Task<> { co_await Yield{}; };
        EXPECT_EQ((co_await race(stream.read(), turn())).index(), 1);
    }());
}

TEST(WebSocket, AcceptsAKeyAsTheStandardDoes) {
    EXPECT_EQ(accept_key("dGhlIHNhbXBsZSBub25jZQ=="), "s3pPLMBiTxaQ9kYGzzhZRbK+xOo=");
}

}  // namespace
}  // namespace torvale::websocket
