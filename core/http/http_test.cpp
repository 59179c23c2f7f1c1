#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "async/race.h"
#include "async/task_scope.h"
#include "http/body.h"
#include "http/head.h"
#include "http/server.h"
#include "http/url.h"
#include "net/pipe.h"
#include "net/testing.h"

namespace torvale::http {
namespace {

using namespace torvale::testing;

// Runs the function on the text as a stream, whole and byte by byte: that must make no difference.
// What it leaves unread follows its answer.
std::string read_as_stream(std::string_view text, auto function) {
    std::string results[2];
    for (const bool in_bytes : {false, true}) {
        ScriptedStream stream(text, in_bytes ? 1 : SIZE_MAX);
        results[in_bytes] =
            Runtime().run([](ScriptedStream* stream, auto function) -> Task<std::string> {
                StreamReader reader(*stream);
                const Result<std::string> read = co_await function(&reader);
                if (!read) co_return read.error().text();
                co_return fmt::format("{}~{}{}", *read, as_text(reader.buffered()), stream->left);
            }(&stream, function));
    }
    EXPECT_EQ(results[0], results[1]) << text;
    return results[0];
}

std::string fields_of(const Headers& headers) {
    std::string text;
    for (const auto [name, value] : headers)
        text += fmt::format("|{}={}", name, value);
    return text;
}

Task<Result<std::string>> read_request(StreamReader* reader) {
    const RequestHead head = CO_TRY(co_await read_request_head(reader, 100));
    co_return fmt::format("{} {} {}{}", head.method, head.target, head.minor_version,
                          fields_of(head.headers));
}

Task<Result<std::string>> read_response(StreamReader* reader) {
    const ResponseHead head = CO_TRY(co_await read_response_head(reader, 100));
    co_return fmt::format("{} {} {}{}", head.status, head.reason, head.minor_version,
                          fields_of(head.headers));
}

const std::string kEnded = Error(ErrorKind::UnexpectedEof).text();

TEST(HttpHead, RequestsAreReadWithTheirExactBytes) {
    const std::string malformed = "malformed request head";
    const std::string long_line = "GET / HTTP/1.1\r\nA: " + std::string(77, 'a') + "\r\n";
    const std::pair<std::string, std::string> cases[] = {
        {"GET http://a/?b HTTP/1.1\r\nHost: a\r\nx-Y:\t b c \r\nx-y:\r\n\r\nrest",
         "GET http://a/?b 1|Host=a|x-Y=b c|x-y=~rest"},
        {"\r\n\nCONNECT a:443 HTTP/1.0\n\n\n", "CONNECT a:443 0~\n"},
        {"GET\r\n", malformed},
        {"GET  / HTTP/1.1\r\n", malformed},
        {"GET / HTTP/1.2\r\n", malformed},
        {"G(T / HTTP/1.1\r\n", malformed},
        {"\x16\x03\x01", malformed},
        {"GET / HTTP/1.1\r\nA: b\r\n folded\r\n\r\n", malformed},
        {"GET / HTTP/1.1\r\nA : b\r\n\r\n", malformed},
        {"GET / HTTP/1.1\r\nno colon\r\n\r\n", malformed},
        {"GET / HTTP/1.1\r\n: b\r\n\r\n", malformed},
        {"GET / HTTP/1.1\r\nA: b\rc\r\n\r\n", malformed},
        {"", kEnded},
        {"GET / HTTP/1.1\r\nA: b\r\n", kEnded},
        {long_line + "\r\n", "GET / 1|A=" + std::string(77, 'a') + "~"},
        {long_line + "B: ", "request head too large"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(read_as_stream(text, read_request), expected) << text;
}

TEST(HttpHead, ResponsesAreReadWithTheirExactBytes) {
    const std::string malformed = "malformed response head";
    const std::pair<std::string, std::string> cases[] = {
        {"HTTP/1.1 101 Switching  on\r\nUpgrade : x\r\n\r\n\x01",
         "101 Switching  on 1|Upgrade=x~\x01"},
        {"HTTP/1.0 404\r\n\r\n", "404  0~"},
        {"HTTP/1.1 200 \r\n\r\n", "200  1~"},
        {"SSH-2.0-x\r\n", malformed},
        {"HTTP/1.1 2000\r\n", malformed},
        {"HTTP/1.1 099 a\r\n", malformed},
        {"HTTP/1.1 20\r\n", malformed},
        {"HTTP/2 200\r\n", malformed},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(read_as_stream(text, read_response), expected) << text;
}

// Reads one message with its body, and says it again as a proxy would.
Task<Result<std::string>> repeat_body(StreamReader* reader, BodyFraming framing) {
    ScriptedStream out("");
    BodyReader body(*reader, framing);
    write_framing(framing, out.written);
    for (;;) {
        const Buffer data = CO_TRY(co_await body.read());
        if (data.empty()) break;
        out.written += as_text(data.data());
    }
    for (const auto& [name, value] : body.trailers())
        out.written += fmt::format("|{}={}", name, value);
    co_return out.written;
}

Task<Result<std::string>> repeat_request(StreamReader* reader) {
    const RequestHead head = CO_TRY(co_await read_request_head(reader, 1000));
    co_return co_await repeat_body(reader, CO_TRY(request_framing(head)));
}

Task<Result<std::string>> repeat_response(StreamReader* reader, std::string_view method) {
    const ResponseHead head = CO_TRY(co_await read_response_head(reader, 1000));
    co_return co_await repeat_body(reader, CO_TRY(response_framing(head, method)));
}

TEST(HttpBody, RequestsSayWhereTheyEnd) {
    const std::string chunked = "Transfer-Encoding: chunked\r\n";
    const std::pair<std::string, std::string> cases[] = {
        {"GET / HTTP/1.1\r\n\r\nnext", "~next"},
        {"GET / HTTP/1.1\r\nContent-Length: 0\r\n\r\nnext", "~next"},
        {"POST / HTTP/1.1\r\n\r\nnext", "Content-Length: 0\r\n~next"},
        {"GET / HTTP/1.1\r\nContent-Length: 3\r\nContent-Length: 3\r\n\r\nabcnext",
         "Content-Length: 3\r\nabc~next"},
        {"GET / HTTP/1.1\r\nContent-Length: 3\r\n\r\nab", kEnded},
        {"GET / HTTP/1.1\r\nContent-Length: 3\r\nContent-Length: 03\r\n\r\n",
         "conflicting Content-Length"},
        {"GET / HTTP/1.1\r\nContent-Length: 3, 3\r\n\r\n", "invalid Content-Length"},
        {"GET / HTTP/1.1\r\nContent-Length: +3\r\n\r\n", "invalid Content-Length"},
        {"GET / HTTP/1.1\r\nContent-Length: 9223372036854775808\r\n\r\n", "invalid Content-Length"},
        {"GET / HTTP/1.1\r\nContent-Length: 9\r\nTransfer-Encoding: Chunked\r\n\r\n0\r\n\r\nnext",
         chunked + "~next"},
        {"GET / HTTP/1.1\r\n" + chunked + chunked + "\r\n", "too many transfer encodings"},
        {"GET / HTTP/1.1\r\nTransfer-Encoding: gzip, chunked\r\n\r\n",
         "unsupported transfer encoding"},
        {"POST / HTTP/1.0\r\n" + chunked + "\r\n", "transfer encoding in HTTP/1.0"},
        {"GET / HTTP/1.1\r\n" + chunked + "Trailer: content-length\r\n\r\n", "bad trailer key"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(read_as_stream(text, repeat_request), expected) << text;
}

TEST(HttpBody, ResponsesSayWhereTheyEnd) {
    const std::string sized = "Content-Length: 3\r\n";
    const std::string chunked = "Transfer-Encoding: chunked\r\n";
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"GET", "200\r\n\r\nabc", "abc~"},
        {"GET", "200\r\n" + sized + "\r\nabcnext", sized + "abc~next"},
        {"GET", "200\r\n" + chunked + "\r\n3\r\nabc\r\n0\r\n\r\nnext", chunked + "abc~next"},
        {"HEAD", "200\r\n" + sized + "\r\nnext", sized + "~next"},
        {"HEAD", "200\r\n" + chunked + "\r\nnext", chunked + "~next"},
        {"HEAD", "200\r\n\r\nnext", "~next"},
        {"HEAD", "304\r\n" + sized + "\r\nnext", sized + "~next"},
        {"GET", "304\r\n" + sized + "\r\nnext", "~next"},
        {"POST", "204\r\n\r\nnext", "Content-Length: 0\r\n~next"},
        {"GET", "200\r\n" + chunked + chunked + "\r\n", "too many transfer encodings"},
    };
    for (const auto& [method, text, expected] : cases)
        EXPECT_EQ(
            read_as_stream("HTTP/1.1 " + text,
                           [&](StreamReader* reader) { return repeat_response(reader, method); }),
            expected)
            << text;
    EXPECT_EQ(read_as_stream("HTTP/1.0 200\r\n" + chunked + "\r\n3\r\nabc",
                             [](StreamReader* reader) { return repeat_response(reader, "GET"); }),
              "3\r\nabc~");
}

Task<Result<std::string>> read_chunked(StreamReader* reader) {
    BodyReader body(*reader, {BodyFraming::Form::Chunked, 0, {"X-Sum"}});
    std::string text;
    for (;;) {
        const Buffer data = CO_TRY(co_await body.read());
        if (data.empty()) break;
        text += as_text(data.data());
    }
    for (const auto& [name, value] : body.trailers())
        text += fmt::format("|{}={}", name, value);
    co_return text;
}

std::string repeat(std::string_view text, size_t times) {
    std::string all;
    while (times--)
        all += text;
    return all;
}

TEST(HttpBody, ChunksAreReadStrictly) {
    const std::string long_extension = "1;" + std::string(40, 'x') + "\r\na\r\n";
    const std::pair<std::string, std::string> cases[] = {
        {"3\r\nabc\r\n1A;x= ;\r\n" + std::string(26, 'd') + "\r\n0 \t\r\n\r\nnext",
         "abc" + std::string(26, 'd') + "~next"},
        {"0\r\nx-sum: 1\r\nOther: 2\r\n  more\r\nX-Sum:\r\n\t3 \r\n\r\n", "|X-Sum=1|X-Sum=3~"},
        {"0\r\n folded: 1\r\n\r\n", "malformed chunked trailer"},
        {"0\r\nno colon\r\n\r\n", "malformed chunked trailer"},
        {"0\r\nA: " + std::string(4096, 'a'), "chunked trailers too large"},
        {"0\r\n" + repeat("A: b\r\n", 683) + "\r\n", "chunked trailers too large"},
        {"1\r\nabc", "malformed chunked encoding"},
        {"1\n", "chunked line ends with bare LF"},
        {"1\r \r\n", "invalid CR in chunked line"},
        {"\r\n", "invalid chunk size"},
        {"+1\r\n", "invalid chunk size"},
        {"1 ;\r\n", "invalid chunk size"},
        {"00000000000000001\r\n", "invalid chunk size"},
        {"ffffffffffffffff\r\nabc", kEnded},
        {std::string(4096, '0'), "chunk line too long"},
        {repeat("1\r\na\r\n", 1000) + "0\r\n\r\n", std::string(1000, 'a') + "~"},
        {repeat(long_extension, 1000), "chunked encoding contains too much non-data"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(read_as_stream(text, read_chunked), expected) << text.substr(0, 80);
}

TEST(HttpBody, WrittenChunksReadTheSame) {
    ScriptedStream stream("");
    const std::string data(100'000, 'x');
    Runtime().run([](Stream* stream, std::string_view data) -> Task<> {
        must(co_await write_chunk(stream, as_bytes(data)));
        must(co_await write_chunk(stream, as_bytes("y")));
        must(co_await write_last_chunk(stream, {{"X-Sum", "1"}}));
    }(&stream, data));
    EXPECT_TRUE(stream.written == "186a0\r\n" + data + "\r\n1\r\ny\r\n0\r\nX-Sum: 1\r\n\r\n");
    EXPECT_TRUE(read_as_stream(stream.written, read_chunked) == data + "y|X-Sum=1~");
}

// A prober compares these.
TEST(HttpServer, RefusesWhatItCannotServe) {
    struct Case {
        std::string_view request, status, text;
    };
    const Case cases[] = {
        {"GET / HTTP/1.1\r\n\r\n", "400 Bad Request: missing required Host header", {}},
        {"GET / HTTP/1.1\r\nHost: a b\r\n\r\n", "400 Bad Request: malformed Host header", {}},
        {"GET / HTTP/1.1\r\nHost: a\r\nTransfer-Encoding: gzip\r\n\r\n", "501 Not Implemented",
         "Unsupported transfer encoding"},
        {"GET / HTTP/2.0\r\nHost: a\r\n\r\n",
         "505 HTTP Version Not Supported: unsupported protocol version",
         {}},
        {"GET  / HTTP/1.1\r\nHost: a\r\n\r\n", "400 Bad Request", {}},
        {"GET / HTTP/1.1\r\nHost: a\r\nhost: a\r\n\r\n", "400 Bad Request", {}},
        {"GET /%2 HTTP/1.1\r\nHost: a\r\n\r\n", "400 Bad Request", {}},
        {"GET index HTTP/1.1\r\nHost: a\r\n\r\n", "400 Bad Request", {}},
        {"nonsense\r\n", "400 Bad Request", {}},
    };
    Runtime().run([](std::span<const Case> cases) -> Task<> {
        for (const auto& [request, status, text] : cases) {
            auto [near, far] = make_pipe();
            must(co_await near->write(as_bytes(request)));
            co_await serve_connection(std::move(far), [](Request*) -> Task<Reply> {
                ADD_FAILURE();
                return Reply();
            });
            EXPECT_EQ(co_await read_all(near.get()),
                      fmt::format("HTTP/1.1 {}\r\nContent-Type: text/plain; charset=utf-8\r\n"
                                  "Connection: close\r\n\r\n{}",
                                  status, text.empty() ? status : text));
        }
    }(cases));
}

TEST(HttpServer, AnswersHoweverMuchIsAskedAhead) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        auto [near, far] = make_pipe();
        const auto answer = [](Request* request) -> Task<Reply> {
            co_await sleep(std::chrono::seconds(1));
            co_return Reply{.body = request->head.target.substr(0, 5)};
        };
        const TaskScope scope{Loop::here(), std::make_shared<TaskTracker>(), Token()};
        scope.spawn_until_cancelled(serve_connection(std::move(far), answer));
        const std::string one = "GET /" + std::string(1000, 'x') + " HTTP/1.1\r\nHost: a\r\n\r\n";
        scope.spawn_until_cancelled([](Stream* client, std::string asked) -> Task<> {
            must(co_await client->write(as_bytes(asked)));
        }(near.get(), repeat(one, 200) + "GET /last HTTP/1.0\r\n\r\n"));
        EXPECT_TRUE((co_await read_all(near.get())).ends_with("/last"));
    }());
}

TEST(HttpServer, HasNoPatienceWithABodyThatNobodyReads) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        auto [near, far] = make_pipe();
        const auto drip = [](Stream* client) -> Task<> {
            const std::string head = "POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 100000\r\n\r\n";
            for (auto sent = co_await client->write(as_bytes(head)); sent;) {
                co_await sleep(std::chrono::milliseconds(900));
                sent = co_await client->write(as_bytes(std::string_view("x")));
            }
            co_await Token().wait();
        };
        const auto refuse = [](Request*) -> Task<Reply> { co_return Reply{.status = 401}; };
        auto served = timeout(std::chrono::minutes(1), serve_connection(std::move(far), refuse));
        const auto ended = co_await race(std::move(served), drip(near.get()));
        EXPECT_TRUE(std::get<0>(ended));
    }());
}

// Also of a client who has sent a body that nobody needs.
TEST(HttpServer, StopsTellingWhenTheClientLeaves) {
    struct Silence final : PieceSource {
        Task<std::optional<std::string>> next() override {
            co_await Token().wait();
            co_return std::nullopt;
        }
    };
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto tell = [](Request*) -> Task<Reply> {
            co_return Reply{.content = std::make_unique<Silence>()};
        };
        for (const char* body : {"12345", "12"}) {
            auto [near, far] = make_pipe();
            auto served = timeout(std::chrono::minutes(1), serve_connection(std::move(far), tell));
            const auto visit = [](std::unique_ptr<Stream> client, std::string body) -> Task<> {
                const std::string head = "GET / HTTP/1.1\r\nHost: a\r\nContent-Length: 5\r\n\r\n";
                must(co_await client->write(as_bytes(head + body)));
                co_await sleep(std::chrono::seconds(2));
                client.reset();
                co_await Token().wait();
            };
            const auto ended = co_await race(std::move(served), visit(std::move(near), body));
            EXPECT_TRUE(std::get<0>(ended)) << body;
        }
    }());
}

TEST(HttpUrl, ReferencesLeadOn) {
    const std::pair<std::string, std::string> cases[] = {
        {"", "http a:81 /b/c?d"},
        {"?x", "http a:81 /b/c?x"},
        {"x/../y/.", "http a:81 /b/y/"},
        {"/../x#y", "http a:81 /x"},
        {"//[::1]?x", "http [::1] /?x"},
        {"https://user:pass@b:443/ \xc3\xa9%20", "https b /%20%C3%A9%20"},
        {"//B\xc3\xbc"
         "cher.test/",
         "http xn--bcher-kva.test /"},
        {"//\xc3/", "invalid international domain name"},
        {"ftp://b/", "ftp scheme not Support"},
        {"http://b:99999/", "invalid port number"},
        {"//", "URL has no host"},
    };
    const Url from = must(Url::parse("http://a:81/b/c?d#e"));
    for (const auto& [reference, expected] : cases) {
        const auto to = from.follow(reference);
        EXPECT_EQ(
            to ? fmt::format("{} {} {}", to->tls ? "https" : "http", to->host_header(), to->path)
               : to.error().text(),
            expected)
            << reference;
    }
}

}  // namespace
}  // namespace torvale::http
