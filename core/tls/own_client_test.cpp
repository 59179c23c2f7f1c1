#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/bytestring.h>
#include <openssl/ssl.h>
#include <zlib.h>

#include "async/race.h"
#include "async/runtime.h"
#include "base/byte_reader.h"
#include "base/hex.h"
#include "net/pipe.h"
#include "net/testing.h"
#include "tls/testing.h"
#include "tls13/client_handshake.h"
#include "tls13/server_hello.h"

namespace torvale {
namespace {

using namespace testing;
using ::testing::HasSubstr;

const std::vector<std::string> kAlpn = {"h2", "http/1.1"};

OwnHello hello_of(const HelloLayout& layout, std::string_view server_name = "example.test") {
    std::array<uint8_t, 32> random{};
    OwnHello hello = must(write_client_hello(
        {.layout = layout, .server_name = server_name, .alpn = kAlpn, .random = random}));
    std::fill_n(hello.message.begin() + ClientHello::kSessionIdAt, 32, 7);
    return hello;
}

struct Outcome {
    std::string error;
    std::string server_error;
    std::string alpn;
};

Task<Result<>> serve(TlsStream* server, std::string* error) {
    const auto shaken = co_await server->shake_hands();
    if (!shaken) {
        *error = shaken.error().text();
        co_return Result<>{};
    }
    for (int i = 0; i < 2; ++i) {
        const auto data = CO_TRY(co_await server->read());
        CO_TRY(co_await server->write(data.data()));
    }
    co_return Result<>{};
}

Task<Result<>> talk(std::unique_ptr<Stream> below, OwnHello hello, JudgeServer judge,
                    Outcome* outcome) {
    auto session = co_await shake_hands(below.get(), std::move(hello), std::move(judge));
    if (!session) {
        outcome->error = session.error().text();
        below.reset();  // lets the server go too
        co_return Result<>{};
    }
    outcome->alpn = session->alpn;
    RecordStream stream(TlsSide::Client, std::move(below), std::move(session->keys),
                        std::move(session->early));
    for (const char* text : {"hello", "again"}) {
        CO_TRY(co_await stream.write(as_bytes(text)));
        EXPECT_EQ(co_await read_all(&stream, 5), text);
    }
    co_return Result<>{};
}

// Shakes hands with a server of the library.
Outcome meet(
    TlsServer* server, OwnHello hello, JudgeServer judge = [](const ServerFlight& flight) {
        return flight.proof.check(flight.certificates[0]);
    }) {
    return Runtime().run([](TlsServer* server, OwnHello hello, JudgeServer judge) -> Task<Outcome> {
        auto [near, far] = make_pipe();
        const auto served = server->over(std::move(far));
        Outcome outcome;
        must(co_await try_both(talk(std::move(near), std::move(hello), std::move(judge), &outcome),
                               serve(served.get(), &outcome.server_error)));
        co_return outcome;
    }(server, std::move(hello), std::move(judge)));
}

const HelloLayout* const kAllLayouts[] = {&kChromeHello,  &kChrome120Hello, &kEdgeHello,
                                          &kQqHello,      &kSafariHello,    &kIosHello,
                                          &kFirefoxHello, &kPlainHello};

TEST(OwnClient, IsUnderstoodByTheLibrary) {
    const Identity own({});
    TlsServer server({&own});
    SSL_CTX_set_alpn_select_cb(
        server.context(),
        [](SSL*, const uint8_t** out, uint8_t* size, const uint8_t* in, unsigned, void*) {
            *out = in + 1;
            *size = in[0];
            return SSL_TLSEXT_ERR_OK;
        },
        nullptr);
    // Certificates for those who know how to expand them.
    ASSERT_TRUE(SSL_CTX_add_cert_compression_alg(
        server.context(), TLSEXT_cert_compression_zlib,
        [](SSL*, CBB* out, const uint8_t* data, size_t size) {
            uLongf compressed = compressBound(size);
            uint8_t* room = nullptr;
            return int(CBB_reserve(out, &room, compressed) &&
                       compress(room, &compressed, data, size) == Z_OK &&
                       CBB_did_write(out, compressed));
        },
        nullptr));
    for (const HelloLayout* layout : kAllLayouts) {
        SCOPED_TRACE(layout->browser);
        const Outcome outcome = meet(&server, hello_of(*layout));
        EXPECT_EQ(outcome.error + outcome.server_error, "");
        EXPECT_EQ(outcome.alpn, "h2");
    }
    ASSERT_TRUE(SSL_CTX_set1_curves_list(server.context(), "P-256"));
    EXPECT_EQ(meet(&server, hello_of(kFirefoxHello)).error, "");
    EXPECT_EQ(meet(&server, hello_of(kChromeHello)).error, "HelloRetryRequest is not supported");
}

TEST(OwnClient, TellsWhyItLeaves) {
    const Identity own({});
    TlsServer server({&own});
    const Outcome refused = meet(&server, hello_of(kChromeHello), [](const ServerFlight&) {
        return Result<>(fail(ErrorKind::InvalidData, "not you"));
    });
    EXPECT_EQ(refused.error, "not you");
    EXPECT_THAT(refused.server_error, HasSubstr("BAD_CERTIFICATE"));

    SSL_CTX_set_max_proto_version(server.context(), TLS1_2_VERSION);
    EXPECT_EQ(meet(&server, hello_of(kChromeHello)).error, "ServerHello has no key share");
}

TEST(ServerHello, IsOfTls13AlsoWhereItWantsAnother) {
    const auto again =
        from_hex("020000340303" + std::string(64, 'a') + "00130100000c002b0002030400330002001d");
    EXPECT_FALSE(ServerHello::read(*again));
    EXPECT_TRUE(ServerHello::is_tls13(*again));
}

bool is_grease(uint32_t number) {
    return (number & 0x0f0f) == 0x0a0a && number >> 8 == (number & 0xff);
}

std::vector<uint16_t> numbers(Bytes list) {
    std::vector<uint16_t> numbers;
    for (ByteReader left(list); !left.left().empty();) {
        const uint32_t number = left.big(2);
        numbers.push_back(is_grease(number) ? HelloLayout::kGrease : uint16_t(number));
    }
    return numbers;
}

std::vector<uint16_t> types(const ClientHello& hello) {
    ByteReader left(hello.message.subspan(ClientHello::kSessionIdAt + 32));
    left.block(2), left.block(1);
    ByteReader list(left.block(2));
    std::vector<uint16_t> types;
    while (!list.left().empty()) {
        types.push_back(numbers(list.bytes(2))[0]);
        list.block(2);
    }
    return types;
}

std::vector<uint16_t> copy_of(HelloLayout::Numbers numbers) {
    return {numbers.begin(), numbers.end()};
}

TEST(OwnClient, LooksLikeItsBrowser) {
    for (const HelloLayout* layout : kAllLayouts) {
        SCOPED_TRACE(layout->browser);
        const OwnHello own = hello_of(*layout), next = hello_of(*layout);
        const auto hello = ClientHello::read(own.message);
        ASSERT_TRUE(hello && hello->extensions.are_sound());
        EXPECT_EQ(numbers(hello->suites), copy_of(layout->suites));
        EXPECT_EQ(numbers(hello->extensions.find(HelloExtension::SupportedGroups)->subspan(2)),
                  copy_of(layout->groups));
        EXPECT_EQ(as_text(*hello->server_name()), "example.test");

        auto sent = types(*hello), wanted = copy_of(layout->extensions);
        const bool has_padding = wanted.back() == uint16_t(HelloExtension::Padding);
        if (has_padding && sent.back() != wanted.back()) {
            EXPECT_GE(own.message.size(), 512);
            wanted.pop_back();
        } else if (has_padding) {
            EXPECT_EQ(own.message.size(), 512);
        }
        EXPECT_EQ(sent.front(), wanted.front());
        EXPECT_EQ(sent.back(), wanted.back());
        const bool is_in_order = sent == wanted && types(*ClientHello::read(next.message)) == sent;
        EXPECT_EQ(is_in_order, !layout->shuffles);
        std::ranges::sort(sent);
        std::ranges::sort(wanted);
        EXPECT_EQ(sent, wanted);
    }
    EXPECT_FALSE(ClientHello::read(hello_of(kIosHello, "").message)->server_name());
}

}  // namespace
}  // namespace torvale
