#include <gtest/gtest.h>
#include <openssl/ssl.h>

#include "async/race.h"
#include "async/runtime.h"
#include "net/pipe.h"
#include "net/testing.h"
#include "tls/client_context.h"
#include "tls/testing.h"
#include "tls13/record_stream.h"

namespace torvale {
namespace {

using namespace testing;

const std::string kText(300'000, 'x');

Task<Result<>> say(Stream* stream, TlsStream* library) {
    for (std::string_view left = kText; !left.empty(); left.remove_prefix(50'000)) {
        if (library && SSL_version(library->session()) == TLS1_3_VERSION)
            EXPECT_TRUE(SSL_key_update(library->session(), SSL_KEY_UPDATE_REQUESTED));
        CO_TRY(co_await stream->write(as_bytes(left.substr(0, 50'000))));
    }
    co_return co_await stream->shutdown();
}

Task<Result<>> hear(Stream* stream) {
    EXPECT_TRUE(co_await read_all(stream) == kText);
    co_return Result<>{};
}

// One end goes on without the library, which the other one never notices.
Task<> talk(TlsServer* server, bool client_leaves) {
    auto [near, far] = make_pipe();
    TlsStream::Session session(SSL_new(client_context(nullptr)), SSL_free);
    SSL_set_connect_state(session.get());
    SSL_set_custom_verify(session.get(), SSL_VERIFY_PEER,
                          [](SSL*, uint8_t*) { return ssl_verify_ok; });
    auto client = std::make_unique<TlsStream>(std::move(near), std::move(session));
    auto served = server->over(std::move(far));
    must(co_await try_both(client->shake_hands(), served->shake_hands()));

    const auto library = std::move(client_leaves ? served : client);
    const auto own = must(take_records(std::move(client_leaves ? client : served)));
    must(co_await try_both(say(library.get(), library.get()), hear(own.get())));
    must(co_await try_both(say(own.get(), nullptr), hear(library.get())));
}

TEST(RecordLayer, LeavesTheLibrary) {
    const Identity own({});
    for (const char* suite : {"", "ECDHE-ECDSA-AES128-GCM-SHA256", "ECDHE-ECDSA-AES256-GCM-SHA384",
                              "ECDHE-ECDSA-CHACHA20-POLY1305"}) {
        SCOPED_TRACE(suite);
        TlsServer server({&own});
        if (*suite) {
            SSL_CTX_set_max_proto_version(server.context(), TLS1_2_VERSION);
            ASSERT_TRUE(SSL_CTX_set_strict_cipher_list(server.context(), suite));
        }
        for (const bool client_leaves : {true, false})
            Runtime().run(talk(&server, client_leaves));
    }
}

}  // namespace
}  // namespace torvale
