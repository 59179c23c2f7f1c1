/*
 * Checks the sealing of records against a published example, then how a stream reads what a peer
 * sends, how it changes to bare bytes and what it does when a key is used up. All protections
 * share one fixed secret, so a test can seal as the peer and let a `RecordStream` open the result.
 * The order of sealing matters throughout, since each protection counts its records and the reader
 * must count along.
 */
#include "tls13/record_stream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "async/race.h"
#include "async/runtime.h"
#include "base/hex.h"
#include "net/pipe.h"
#include "net/testing.h"

namespace torvale {
namespace {

using namespace testing;
using ::testing::ElementsAre;

const std::vector<uint8_t> kSecret(32, 7);

// The high byte of the code picks the version: 0x1302 gives 0x0304 and 0xc02f gives 0x0303. The
// code must be in the table, as the result of `find` is dereferenced unchecked.
const RecordSuite& suite(uint16_t code = 0x1301) {
    return *RecordSuite::find(code >> 8 == 0x13 ? 0x0304 : 0x0303, code);
}

// TLS 1.2 is given its key and IV directly, so both are simply cut from the start of the same
// bytes. Each call starts at record 0.
RecordProtection protection(const RecordSuite& suite) {
    if (suite.is_tls13()) return RecordProtection(suite, kSecret);
    return RecordProtection(suite, Bytes(kSecret).first(Aead::key_size(suite.aead)),
                            Bytes(kSecret).first(suite.iv_size()), 0);
}

// Padding is asked for by the size of the string alone: `seal` fills what the content leaves free.
// `by` is a pointer because its record number has to move on from call to call.
std::string sealed(RecordProtection* by, RecordType type, std::string_view content,
                   size_t padding = 0) {
    std::string record(by->sealed_size(content.size(), padding), 0);
    by->seal(type, as_bytes(content), {reinterpret_cast<uint8_t*>(record.data()), record.size()});
    return record;
}

// The first record behind the handshake in the example of RFC 8448, 3.
TEST(Records, AreThoseOfTheStandard) {
    const auto secret =
        from_hex("9e40646ce79a7f9dc05af8889bce6552875afa0b06df0087f792ebb7c17504a5");
    // The expected head ends in 0x0043, or 67 bytes: 50 of content, 1 for the type and 16 for the
    // tag.
    RecordProtection client(suite(), *secret);
    std::string content(50, 0);
    for (size_t i = 0; i < content.size(); ++i)
        content[i] = char(i);
    EXPECT_EQ(to_hex(as_bytes(sealed(&client, RecordType::ApplicationData, content))),
              "1703030043a23f7054b62c94d0affafe8228ba55cbefacea42f914aa66bcab3f2b9819a8a5b46b395bd5"
              "4a9a20441e2b62974e1f5a6292a2977014bd1e3deae63aeebb21694915e4");
}

// One thing that the peer sends, and what a reader makes of it.
struct Sent {
    RecordType type;
    std::string content;
    size_t times = 1;
};
constexpr auto kData = RecordType::ApplicationData;
constexpr auto kAlert = RecordType::Alert;
constexpr auto kHandshake = RecordType::Handshake;

// Seals everything in order, appends `rest` unsealed and reads until the end or an error. The
// result is the text that came through, with a bar and the error behind it if reading failed:
// `a|not a tls record` means that `a` was delivered first.
std::string read_sent(const std::vector<Sent>& sent, uint16_t code, TlsSide end,
                      std::string_view rest = "") {
    RecordProtection peer = protection(suite(code));
    std::string wire;
    for (const auto& [type, content, times] : sent) {
        for (size_t i = 0; i < times; ++i) {
            // Padding runs through 0, 1 and 2 bytes in TLS 1.3, so repeated records also test how
            // it is stripped. TLS 1.2 has none.
            wire += sealed(&peer, type, content, suite(code).is_tls13() ? i % 3 : 0);
            // The reader renews its key on a KeyUpdate, so the peer has to as well or the next
            // record wouldn't open. The size of 5 singles out a record that holds just that
            // message.
            if (type == kHandshake && content.starts_with('\x18') && content.size() == 5)
                peer.renew();
        }
    }
    wire += rest;
    return Runtime().run(
        [](std::string_view wire, const RecordSuite* suite, TlsSide end) -> Task<std::string> {
            // The wire and the suite come in as parameters, which live in the coroutine's frame.
            // The view stays valid because `run` finishes before the string goes away.
            RecordStream stream(end, std::make_unique<ScriptedStream>(wire, 1000),
                                {protection(*suite), protection(*suite)});
            std::string text;
            for (;;) {
                const auto data = co_await stream.read();
                if (!data) co_return text + "|" + data.error().text();
                if (data->empty()) co_return text;
                text += as_text(data->data());
            }
        }(wire, &suite(code), end));
}

// Many cases sit right at a limit: 16 empty records pass and 17 don't, 32 KeyUpdates pass and 33
// don't. A head that says 0x4801, or 18433 bytes, is one over the most allowed. With AES-GCM of
// TLS 1.2, 0x17 is one byte short of the 24 for nonce and tag, while 0x18 gets as far as
// decryption and fails there.
TEST(Records, AreReadWithCare) {
    using namespace std::string_literals;
    constexpr auto kClient = TlsSide::Client, kServer = TlsSide::Server;
    // The ticket has type 4, a length of 2 and the body `yz`; the update has type 24, a length of
    // 1 and the body 0, which asks for no answer. The `s` suffix keeps the zero bytes, at which a
    // plain literal would be cut off.
    const std::string ticket = "\x04\0\0\x02yz"s, update = "\x18\0\0\x01\0"s;
    const std::string full(RecordHead::kLargestContent, 'x');
    const struct {
        std::vector<Sent> sent;
        std::string read;
        // Cases that name no suite or end run as a client with AES-128-GCM of TLS 1.3. The end
        // matters for tickets, which only a client accepts.
        uint16_t suite = 0x1301;
        TlsSide end = kClient;
        std::string rest = {};
    } cases[] = {
        {{{kData, "a", 3}, {kData, "b"}}, "aaab"},
        {{{kData, full, 3}}, full + full + full},
        {{{kData, full + "x"}}, "|tls: record overflow"},
        {{{kData, "a"}, {kAlert, "\1\0"s}, {kData, "b"}}, "a"},
        {{{kData, "a"}, {kAlert, "\2\x28"s}}, "a|tls: peer sent alert 40"},
        {{{kAlert, "\2\x5a"s}, {kData, "a"}}, "a"},
        {{{kAlert, "\2\x5a"s}}, "|tls: peer sent alert 90", 0xc02f},
        {{{kAlert, "\1\x5a"s}, {kData, "a"}}, "a", 0xcca8},
        {{{kAlert, "\1\0\0"s}}, "|tls: bad alert"},
        {{{kData, "", 16}, {kData, "a"}, {kData, "", 16}}, "a"},
        {{{kData, "", 17}}, "|tls: too many ignored records"},
        {{{kHandshake, ticket + ticket}, {kData, "a"}}, "a"},
        {{{kHandshake, ticket.substr(0, 5)}, {kHandshake, ticket.substr(5)}, {kData, "a"}}, "a"},
        {{{kHandshake, ticket.substr(0, 5)}, {kData, "a"}},
         "|tls: record interleaved with incomplete handshake message"},
        {{{kHandshake, ticket.substr(0, 5)}},
         "|tls: transport closed inside a record or handshake message"},
        {{{kHandshake, ticket}}, "|tls: unexpected handshake message", 0x1301, kServer},
        {{{kHandshake, ticket}}, "|tls: unexpected handshake message", 0xc02b},
        {{{kHandshake, "\4\1\0\1"s}}, "|tls: handshake message too long"},
        {{{kData, "a"}, {kHandshake, update, 32}, {kData, "b"}, {kHandshake, update}, {kData, "c"}},
         "abc",
         0x1302,
         kServer},
        {{{kHandshake, update, 33}}, "|tls: too many consecutive KeyUpdates"},
        {{{kHandshake, update + ticket}}, "|tls: KeyUpdate not at a record boundary"},
        {{{kHandshake, "\x18\0\0\1\2"s}}, "|tls: bad KeyUpdate"},
        {{{RecordType(24), "a"}}, "|tls: unexpected record type"},
        {{{kData, "a"}},
         "a|tls: unencrypted record after the handshake",
         0x1303,
         kClient,
         "\x15\3\3\0\2\1\0"s},
        {{{kData, "a"}}, "a|not a tls record", 0x1301, kClient, "HTTP/"},
        {{{kData, "a"}}, "a|not a tls record", 0x1301, kClient, "\x17\3\3\x48\1"s},
        {{{kData, "a"}},
         "a|tls: transport closed inside a record or handshake message",
         0x1301,
         kClient,
         "\x17\3"s},
        {{{kData, "a"}}, "a|tls: record too short", 0xc02b, kClient, "\x17\3\3\0\x17"s + full},
        {{{kData, "a"}},
         "a|tls: record does not decrypt",
         0xc02b,
         kClient,
         "\x17\3\3\0\x18"s + full},
    };
    for (const auto& test : cases)
        EXPECT_EQ(read_sent(test.sent, test.suite, test.end, test.rest), test.read);
}

// Both ends send sealed bytes, and at some point of their choice bare ones.
TEST(Records, EndWhereBothEndsSaySo) {
    Runtime().run([]() -> Task<> {
        auto [near, far] = make_pipe();
        const auto over = [](TlsSide end, std::unique_ptr<Stream> below) {
            return std::make_unique<RecordStream>(
                end, std::move(below), RecordKeys{protection(suite()), protection(suite())});
        };
        const auto client = over(TlsSide::Client, std::move(near));
        const auto server = over(TlsSide::Server, std::move(far));
        // Without this one read could open both records and return them together, and the test
        // couldn't tell when to stop opening.
        server->read_singly();
        for (const char* text : {"first", "last"})
            must(co_await client->write(as_bytes(text)));
        // From here the client's shutdown sends no close_notify either, so the server sees the end
        // of the pipe itself.
        client->stop_sealing();
        must(co_await client->write(as_bytes("bare")));
        must(co_await client->shutdown());

        std::vector<std::string> reads;
        while (reads.size() < 4) {
            // Two reads have then returned both sealed texts, so what comes next on the wire is
            // bare. Opening it as a record would fail.
            if (reads.size() == 2) server->stop_opening();
            reads.emplace_back(as_text(must(co_await server->read()).data()));
        }
        EXPECT_THAT(reads, ElementsAre("first", "last", "bare", ""));
        // The other direction is as it was.
        must(co_await server->write(as_bytes("answer")));
        // This direction is still sealed, so a close_notify goes out, which ends the client's
        // reading and makes the later write fail.
        must(co_await server->shutdown());
        EXPECT_EQ(co_await read_all(client.get()), "answer");
        const auto late = co_await server->write(as_bytes("late"));
        EXPECT_EQ(late.error().text(), "tls: write after close_notify");
    }());
}

// Starts the client's sending and the server's receiving at the last number an AES-GCM key may
// serve, 2^24 - 1. The first write uses it up. On the second, 0x1302 sends a KeyUpdate under the
// old key and goes on with a new one, 0x1303 has no such limit and just continues, and 0xc02f
// can't renew and fails.
TEST(Records, TakeNewKeysInTime) {
    constexpr uint64_t kLimit = 1 << 24;
    for (const uint16_t code : {0x1302, 0x1303, 0xc02f}) {
        Runtime().run([](const RecordSuite* suite) -> Task<> {
            // Both ends have to start from the same number in a direction, or the nonces differ
            // and nothing opens. The 16 and 4 bytes are the key and IV sizes of 0xc02f, the one
            // suite of TLS 1.2 in the loop.
            const auto at = [&](uint64_t number) {
                return suite->is_tls13() ? RecordProtection(*suite, kSecret, number)
                                         : RecordProtection(*suite, Bytes(kSecret).first(16),
                                                            Bytes(kSecret).first(4), number);
            };
            auto [near, far] = make_pipe();
            RecordStream client(TlsSide::Client, std::move(near), {at(kLimit - 1), at(0)});
            RecordStream server(TlsSide::Server, std::move(far), {at(0), at(kLimit - 1)});
            must(co_await client.write(as_bytes("one")));
            const auto second = co_await client.write(as_bytes("two"));
            EXPECT_EQ(second ? "" : second.error().text(),
                      suite->is_tls13() ? "" : "tls: record limit of the cipher suite reached");
            // A refused write sends nothing, so the server gets just the first text. The client
            // isn't shut down here, so reading is told how much to expect.
            const std::string expected = second ? "onetwo" : "one";
            EXPECT_EQ(co_await read_all(&server, expected.size()), expected);
        }(&suite(code)));
    }
}

}  // namespace
}  // namespace torvale
