#include "proxy/shadowsocks/aead_stream.h"

#include <gtest/gtest.h>

#include "base/hex.h"
#include "net/testing.h"

namespace torvale::shadowsocks {
namespace {

using testing::must;
using testing::ScriptedStream;

TEST(AeadStream, OpensWhatWasSealedAndNothingElse) {
    Runtime().run([]() -> Task<> {
        for (const auto kind : {Aead::Kind::Aes128Gcm, Aead::Kind::XChaCha20Poly1305}) {
            const auto key = std::make_shared<AeadKey>(AeadKey::of_password(kind, "secret"));
            auto below = std::make_unique<ScriptedStream>("");
            std::string& sealed = below->written;
            AeadStream writer(std::move(below), key);
            const std::string text(40'000, 'x');
            must(co_await writer.write(as_bytes("!")));
            must(co_await writer.write_buffer(Buffer::copy_of(as_bytes("?"))));
            must(co_await writer.write(as_bytes(text)));

            std::string salt;
            const auto admit = [&](Bytes s) {
                return std::exchange(salt, as_text(s)) != as_text(s);
            };
            AeadStream reader(std::make_unique<ScriptedStream>(sealed, 1000), key, admit);
            EXPECT_TRUE(co_await testing::read_all(&reader) == "!?" + text);
            AeadStream replay(std::make_unique<ScriptedStream>(sealed), key, admit);
            EXPECT_EQ((co_await replay.read()).error().kind, ErrorKind::PermissionDenied);

            const auto other = std::make_shared<AeadKey>(AeadKey::of_password(kind, "Secret"));
            AeadStream stranger(std::make_unique<ScriptedStream>(sealed), other);
            EXPECT_EQ((co_await stranger.read()).error().kind, ErrorKind::InvalidData);

            sealed.back() ^= 1;
            AeadStream forged(std::make_unique<ScriptedStream>(sealed), key);
            EXPECT_EQ(co_await testing::read_all(&forged, 2 + 2 * 0x3fff),
                      "!?" + text.substr(0, 2 * 0x3fff));
            EXPECT_EQ((co_await forged.read()).error().kind, ErrorKind::InvalidData);
        }
    }());
}

// A key that others have derived, too.
TEST(AeadKey, IsThatOfThePassword) {
    EXPECT_EQ(to_hex(AeadKey::of_password(Aead::Kind::Aes256Gcm, "foobar").bytes),
              "3858f62230ac3c915f300c664312c63f568378529614d22ddb49237d2f60bfdf");
}

}  // namespace
}  // namespace torvale::shadowsocks
