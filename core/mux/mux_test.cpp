#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

#include "async/race.h"
#include "async/sync.h"
#include "base/big_endian.h"
#include "mux/padded_stream.h"
#include "mux/requests.h"
#include "mux/session.h"
#include "net/pipe.h"
#include "net/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using namespace testing;

void in_virtual_time(Task<> task) {
    Runtime(0, Loop::Time::Virtual).run(std::move(task));
}

TaskScope scope_here() {
    return TaskScope(Loop::here(), std::make_shared<TaskTracker>(), Token());
}

// A client whose server is the test itself, which says what it likes.
struct ScriptedPeer {
    explicit ScriptedPeer(MuxProtocol protocol) {
        auto [near, far] = make_pipe();
        server = std::move(far);
        session = make_mux_session(protocol, std::move(near), scope_here());
    }

    Task<Result<>> say(std::string bytes) { co_return co_await server->write(as_bytes(bytes)); }
    Task<std::string> hear(size_t size) { return read_all(server.get(), size); }

    std::unique_ptr<Stream> server;
    std::shared_ptr<MuxSession> session;
};

// Both ends of one connection. What the server's end accepts is kept.
struct Ends {
    explicit Ends(MuxProtocol protocol) {
        auto [near, far] = make_pipe();
        session = make_mux_session(protocol, std::move(near), scope_here());
        scope_here().spawn(
            serve_mux_session(protocol, std::move(far), [this](std::unique_ptr<Stream> stream) {
                accepted.push_back(std::move(stream));
                came.wake_all();
            }));
    }

    Task<std::pair<std::unique_ptr<Stream>, Stream*>> open() {
        auto stream = must(co_await session->open());
        must(co_await stream->write(as_bytes("x")));
        while (accepted.empty() || accepted.back().get() == last)
            co_await came.wait();
        last = accepted.back().get();
        EXPECT_EQ(co_await read_all(last, 1), "x");
        co_return std::pair(std::move(stream), last);
    }

    std::shared_ptr<MuxSession> session;
    std::vector<std::unique_ptr<Stream>> accepted;
    WaitList came;
    Stream* last = nullptr;
};

Task<Result<>> send(Stream* stream, size_t size) {
    const std::vector<uint8_t> piece(32 * 1024);
    for (; size > 0; size -= std::min(size, piece.size()))
        CO_TRY(co_await stream->write(std::span(piece).first(std::min(size, piece.size()))));
    co_return Result<>{};
}

TEST(Mux, WritesTheFramesOfEachFraming) {
    struct Case {
        MuxProtocol protocol;
        std::string opening, data, answer, end;
    };
    const Case cases[] = {
        {MuxProtocol::Smux, "\1\0\0\0\3\0\0\0"s, "\1\2\2\0\3\0\0\0hi"s, "\1\2\3\0\3\0\0\0yes"s,
         "\1\1\0\0\3\0\0\0"s},
        {MuxProtocol::Yamux, "\0\1\0\1\0\0\0\1\0\0\0\0"s, "\0\0\0\0\0\0\0\1\0\0\0\2hi"s,
         "\0\0\0\2\0\0\0\1\0\0\0\3yes"s,  // the acknowledgement comes with the data
         "\0\1\0\4\0\0\0\1\0\0\0\0"s}};
    for (const Case& c : cases)
        in_virtual_time([](const Case* c) -> Task<> {
            ScriptedPeer peer(c->protocol);
            const auto stream = must(co_await peer.session->open());
            must(co_await stream->write(as_bytes("hi")));
            EXPECT_EQ(co_await peer.hear(c->opening.size() + c->data.size()), c->opening + c->data);
            must(co_await peer.say(c->answer + c->end));
            EXPECT_EQ(co_await read_all(stream.get()), "yes");
            must(co_await stream->shutdown());
            EXPECT_EQ(co_await peer.hear(c->end.size()), c->end);
            EXPECT_EQ(peer.session->streams(), 1u);
        }(&c));
}

TEST(Mux, LetsOthersPassASlowReader) {
    for (const auto protocol : {MuxProtocol::Smux, MuxProtocol::Yamux, MuxProtocol::H2Mux})
        in_virtual_time([](MuxProtocol protocol) -> Task<> {
            Ends ends(protocol);
            auto [slow, unread] = co_await ends.open();
            auto [quick, read] = co_await ends.open();
            const bool has_windows = protocol != MuxProtocol::Smux;
            EXPECT_FALSE(co_await timeout(1s, send(slow.get(), 8 << 20)));
            const auto passed =
                co_await timeout(1s, [](Stream* from, Stream* to) -> Task<Result<std::string>> {
                    auto both = co_await race(read_all(to, 1 << 20), [](Stream* from) -> Task<> {
                        (void)co_await send(from, 1 << 20);
                        co_await Token().wait();
                    }(from));
                    co_return std::get<0>(std::move(both));
                }(quick.get(), read));
            EXPECT_EQ(passed.has_value(), has_windows);

            // Whoever drops what isn't read sets the others free.
            slow.reset();
            std::erase_if(ends.accepted,
                          [=](const auto& stream) { return stream.get() == unread; });
            EXPECT_TRUE(co_await timeout(1s, ends.session->open()));
            auto [next, its_end] = co_await ends.open();
            const auto sent = co_await timeout(1s, send(next.get(), 100'000));
            EXPECT_TRUE(sent);
            EXPECT_EQ((co_await read_all(its_end, 100'000)).size(), 100'000u);
        }(protocol));
}

TEST(Mux, TellsAFailureFromAnEnd) {
    for (const auto protocol : {MuxProtocol::Yamux, MuxProtocol::H2Mux})
        in_virtual_time([](MuxProtocol protocol) -> Task<> {
            Ends ends(protocol);
            auto [ended, its_end] = co_await ends.open();
            must(co_await ended->write(as_bytes("bye")));
            must(co_await ended->shutdown());
            EXPECT_EQ(co_await read_all(its_end), "bye");
            must(co_await its_end->write(as_bytes("answer")));  // the other direction goes on
            must(co_await its_end->shutdown());
            EXPECT_EQ(co_await read_all(ended.get()), "answer");

            auto [dropped, cut_off] = co_await ends.open();
            must(co_await dropped->write(as_bytes("half")));
            dropped.reset();
            const auto [text, error] = co_await read_until_error(cut_off);
            EXPECT_EQ(text, "half");
            EXPECT_NE(error, "");

            auto [left, its_other_end] = co_await ends.open();
            ends.session->close();
            EXPECT_NE((co_await read_until_error(left.get())).second, "");
            EXPECT_NE((co_await read_until_error(its_other_end)).second, "");
            EXPECT_FALSE(co_await ends.session->open());
            EXPECT_FALSE(ends.session->is_open());
        }(protocol));
}

// What speaks in frames above must not take a cut for the end.
TEST(Mux, AConnectionThatClosesIsNoEndOfItsStreams) {
    for (const auto protocol : {MuxProtocol::Smux, MuxProtocol::Yamux, MuxProtocol::H2Mux})
        in_virtual_time([](MuxProtocol protocol) -> Task<> {
            ScriptedPeer peer(protocol);
            PaddedStream above(must(co_await peer.session->open()));
            must(co_await peer.server->shutdown());
            EXPECT_NE((co_await read_until_error(&above)).second, "");
        }(protocol));
}

TEST(Mux, NobodyWaitsForRoomInAClosedConnection) {
    in_virtual_time([]() -> Task<> {
        ScriptedPeer peer(MuxProtocol::Yamux);
        std::vector<std::unique_ptr<Stream>> unanswered;
        while (unanswered.size() < 256)
            unanswered.push_back(must(co_await peer.session->open()));
        const auto close = [](Stream* server) -> Task<Result<>> {
            co_await sleep(1s);
            co_return co_await server->shutdown();
        };
        const auto open = [](MuxSession* session) -> Task<Result<>> {
            const auto opened = co_await timeout(3s, session->open());
            EXPECT_FALSE(opened);
            EXPECT_NE(opened.error().kind, ErrorKind::TimedOut);
            co_return Result<>{};
        };
        must(co_await try_both(close(peer.server.get()), open(peer.session.get())));
    }());
}

// It has heard all then, or wants no more, while this end may still be at it.
TEST(Mux, APeerMayEndBeforeTheLastWriteReturns) {
    struct Case {
        MuxProtocol protocol;
        std::string greeting, end;
    };
    const Case cases[] = {{MuxProtocol::Smux, "", "\1\1\0\0\3\0\0\0"s},
                          {MuxProtocol::H2Mux, "\0\0\0\4\0\0\0\0\0"s,
                           "\0\0\1\1\5\0\0\0\1\x88\0\0\4\3\0\0\0\0\1\0\0\0\0"s}};
    for (const Case& c : cases)
        in_virtual_time([](const Case* c) -> Task<> {
            ScriptedPeer peer(c->protocol);
            must(co_await peer.say(c->greeting));
            const auto stream = must(co_await peer.session->open());
            const auto end = [](ScriptedPeer* peer, std::string bytes) -> Task<Result<>> {
                co_await sleep(1s);
                co_return co_await peer->say(std::move(bytes));
            };
            // One batch, but more than the connection takes at once.
            must(co_await try_both(send(stream.get(), 32 * 1024), end(&peer, c->end)));
            EXPECT_EQ(co_await read_all(stream.get()), "");
            EXPECT_FALSE(co_await stream->write(as_bytes("more")));
        }(&c));
}

// A stream whose server says nothing costs that stream, a dead server the connection.
TEST(Mux, FindsOutThatTheServerIsGone) {
    in_virtual_time([]() -> Task<> {
        ScriptedPeer peer(MuxProtocol::Yamux);
        const auto slow = must(co_await peer.session->open());
        must(co_await slow->write(as_bytes("hi")));
        co_await sleep(4s);
        must(co_await peer.say("\0\2\0\1\0\0\0\0\1\2\3\4"s));  // it is still there
        co_await sleep(4s);
        EXPECT_TRUE(co_await timeout(0s, slow->write(as_bytes("more"))));
        co_await sleep(2s);
        EXPECT_EQ((co_await read_until_error(slow.get())).second,
                  "the server doesn't take the stream");
        EXPECT_FALSE(peer.session->is_open());  // for others, until it speaks again
        must(co_await peer.say("\0\2\0\2\0\0\0\0\0\0\0\0"s));
        co_await sleep(1s);
        EXPECT_TRUE(peer.session->is_open());
        const auto next = must(co_await peer.session->open());
        co_await sleep(60s);
        EXPECT_FALSE(co_await peer.session->open());
    }());
}

// Also when others give up meanwhile.
TEST(Mux, GoesOnAfterALineHasStoodStill) {
    in_virtual_time([]() -> Task<> {
        ScriptedPeer peer(MuxProtocol::Yamux);
        const auto running = must(co_await peer.session->open());
        must(co_await running->write(as_bytes("hi")));
        must(co_await peer.say("\0\1\0\2\0\0\0\1\0\0\0\0"s));
        co_await sleep(10s);
        const auto other = must(co_await peer.session->open());
        must(co_await other->write(as_bytes("hi")));
        EXPECT_EQ((co_await read_until_error(other.get())).second,
                  "the server doesn't take the stream");
        co_await sleep(40s);
        must(co_await peer.say("\0\0\0\0\0\0\0\1\0\0\0\1x"s));
        EXPECT_EQ(as_text(must(co_await running->read()).data()), "x");
    }());
}

TEST(Mux, WaitsForClientsWhoseNetworkStandsStill) {
    struct Case {
        MuxProtocol protocol;
        std::string opening;
    };
    const Case cases[] = {{MuxProtocol::Smux, "\1\0\0\0\3\0\0\0"s},
                          {MuxProtocol::Yamux, "\0\1\0\1\0\0\0\1\0\0\0\0"s},
                          {MuxProtocol::H2Mux,
                           "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n\0\0\0\4\0\0\0\0\0"
                           "\0\0\6\1\4\0\0\0\1\x82\x87\x84\x41\1a"s}};
    const auto serve = [](MuxProtocol protocol, std::unique_ptr<Stream> client,
                          bool* is_over) -> Task<> {
        const TaskScope scope = scope_here();
        co_await serve_mux_session(protocol, std::move(client), [&](auto stream) {
            scope.spawn_until_cancelled([](std::unique_ptr<Stream> stream) -> Task<> {
                (void)co_await send(stream.get(), 10'000'000);
            }(std::move(stream)));
        });
        *is_over = true;
    };
    for (const Case& c : cases)
        in_virtual_time([](const Case* c, auto serve) -> Task<> {
            auto [near, far] = make_pipe();
            bool is_over = false;
            scope_here().spawn_until_cancelled(serve(c->protocol, std::move(far), &is_over));
            must(co_await near->write(as_bytes(c->opening)));
            co_await sleep(1min);  // nothing is read
            EXPECT_FALSE(is_over) << int(c->protocol);
        }(&c, serve));
}

TEST(Mux, GivesUpASilentHttp2Server) {
    in_virtual_time([]() -> Task<> {
        ScriptedPeer peer(MuxProtocol::H2Mux);
        must(co_await peer.say("\0\0\0\4\0\0\0\0\0"s));  // its settings
        co_await sleep(10s);
        EXPECT_TRUE(peer.session->is_open());
        const auto stream = must(co_await peer.session->open());
        const auto began = Clock::now();
        EXPECT_EQ((co_await read_until_error(stream.get())).second,
                  "the HTTP/2 server doesn't answer");
        EXPECT_LE(Clock::now() - began, 8s);
        co_await sleep(1s);
        EXPECT_FALSE(peer.session->is_open());           // for others
        must(co_await peer.say("\0\0\0\4\1\0\0\0\0"s));  // until it speaks again
        co_await sleep(1s);
        EXPECT_TRUE(peer.session->is_open());
    }());
}

TEST(Mux, RefusesWhatBreaksAFraming) {
    struct Case {
        MuxProtocol protocol;
        std::string says;
    };
    const Case cases[] = {
        {MuxProtocol::Smux, "\2\0\0\0\3\0\0\0"s},
        {MuxProtocol::Smux, "\1\5\0\0\3\0\0\0"s},
        {MuxProtocol::Yamux, "\1\0\0\0\0\0\0\1\0\0\0\0"s},
        {MuxProtocol::Yamux, "\0\4\0\0\0\0\0\1\0\0\0\0"s},
        {MuxProtocol::Yamux, "\0\0\0\0\0\0\0\1\0\4\0\1"s},  // more than the window
        {MuxProtocol::Yamux, "\0\3\0\0\0\0\0\0\0\0\0\2"s}};
    for (const Case& c : cases)
        in_virtual_time([](const Case* c) -> Task<> {
            ScriptedPeer peer(c->protocol);
            const auto stream = must(co_await peer.session->open());
            must(co_await peer.say(c->says));
            EXPECT_NE((co_await read_until_error(stream.get())).second, "");
        }(&c));
}

TEST(Mux, HidesTheFirstSixteenWrites) {
    in_virtual_time([]() -> Task<> {
        auto [near, far] = make_pipe();
        PaddedStream padded(std::move(near));
        StreamReader sent(*far);
        for (int i = 0; i < 16; ++i) {
            must(co_await padded.write({}));  // is none
            must(co_await padded.write(as_bytes("hi")));
            const Bytes frame = must(co_await sent.need(6));
            EXPECT_EQ(as_text(frame.first(2)), "\0\2"s);
            EXPECT_EQ(as_text(frame.subspan(4, 2)), "hi");
            const auto padding = big_endian<uint16_t>(frame.subspan(2, 2));
            EXPECT_GE(padding, 256u);
            EXPECT_LE(padding, 767u);
            EXPECT_EQ(must(co_await sent.need(6 + padding)).size(), 6u + padding);
            sent.consume(6 + padding);
            if (i % 2) continue;  // two frames come each time, one of them empty
            must(co_await far->write(as_bytes("\0\3\0\2yes..\0\0\0\1."s)));
            EXPECT_EQ(co_await read_all(&padded, 3), "yes");
        }
        must(co_await padded.write(as_bytes("bare")));
        EXPECT_EQ(co_await read_all(far.get(), 4), "bare");
        must(co_await far->write(as_bytes("too")));
        EXPECT_EQ(co_await read_all(&padded, 3), "too");
    }());
}

TEST(Mux, ReadsWhyAServerRefuses) {
    const auto answer = [](std::string_view bytes) -> std::string {
        const auto read = read_mux_answer(as_bytes(bytes));
        return !read ? read.error().text() : *read ? std::to_string(**read) : "more";
    };
    EXPECT_EQ(answer(""), "more");
    EXPECT_EQ(answer("\0data"s), "1");
    EXPECT_EQ(answer("\2"), "1");
    EXPECT_EQ(answer("\1\4why"), "more");
    EXPECT_EQ(answer("\1\4why\xff"), "remote error: why\xef\xbf\xbd");
    EXPECT_EQ(answer("\1\xc0\xb8\2"s + std::string(40'000, 'a')),
              "remote error: " + std::string(32 * 1024, 'a'));
    EXPECT_EQ(answer("\1" + std::string(9, '\xff') + "\2"), "error message length overflow");
}

}  // namespace
}  // namespace torvale
