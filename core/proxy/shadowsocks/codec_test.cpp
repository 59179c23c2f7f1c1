#include "proxy/shadowsocks/codec.h"

#include <gtest/gtest.h>

#include "net/testing.h"
#include "proxy/shadowsocks/packet.h"

namespace torvale::shadowsocks {
namespace {

using namespace std::chrono_literals;
using testing::must;

TEST(Codec, FollowsAServerThatRestartsAndTakesNothingTwice) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const AeadKey bytes{Aead::Kind::Aes128Gcm, std::vector<uint8_t>(16, 7), Edition::Of2022};
        const ClientKeys keys{std::make_shared<const AeadKey>(bytes), {}};
        const auto key = std::make_shared<const PacketKey>(keys.own);
        const Address peer = SocketAddress{*IpAddress::parse("192.0.2.1"), 443};
        const auto codec = make_codec(keys);
        Buffer question = Buffer::copy_of(as_bytes("question"));
        must(codec->pack(question, peer));
        const PacketName name = must(key->open_name(question));
        EXPECT_EQ(name.number, 0);

        const auto says = [&](PacketSender& server) {
            Buffer answer = Buffer::copy_of(as_bytes("answer"));
            must(server.seal(name.session, peer, answer));
            return answer;
        };
        const auto is_taken = [&](const Buffer& answer) {
            Buffer copy = Buffer::copy_of(answer.data());
            return codec->unpack(copy) == peer && as_text(copy.data()) == "answer";
        };
        PacketSender first(key, 1), second(key, 1), third(key, 1);
        const Buffer late = says(first), answer = says(first);
        EXPECT_TRUE(is_taken(answer));
        EXPECT_FALSE(is_taken(answer));
        EXPECT_TRUE(is_taken(says(second)));
        EXPECT_TRUE(is_taken(late));
        EXPECT_FALSE(is_taken(late));
        EXPECT_FALSE(is_taken(says(third)));
        const Buffer old = says(second);
        co_await sleep(61s);
        EXPECT_FALSE(is_taken(old));
        EXPECT_TRUE(is_taken(says(third)));
        EXPECT_TRUE(is_taken(says(second)));
        EXPECT_FALSE(is_taken(says(first)));
    }());
}

}  // namespace
}  // namespace torvale::shadowsocks
