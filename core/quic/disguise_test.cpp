#include "quic/disguise.h"

#include <gtest/gtest.h>

#include "base/hex.h"
#include "net/testing.h"

namespace torvale::quic {
namespace {

using Kind = DisguiseOptions::Kind;
using testing::must;

const Address kPeer = Address::from_host_port("192.0.2.1", 443);

DatagramBatch batch_of(std::string_view text) {
    DatagramBatch batch;
    batch.push_back({Buffer::copy_of(as_bytes(text)), kPeer});
    return batch;
}

TEST(Disguise, HidesAndShowsAgain) {
    const std::string short_packet = "\x40 short packet";
    const std::string long_packet = "\xc0" + std::string(1199, 'x');
    const struct {
        DisguiseOptions options;
        size_t added;
    } kCases[] = {{{Kind::Salamander, "secret"}, 8},
                  {{Kind::SaltedSha256, "secret"}, 16},
                  {{Kind::WechatVideo, ""}, 13},
                  {{Kind::WechatVideo, "secret"}, 29}};
    for (const auto& [options, added] : kCases) {
        const auto client = must(make_disguise(options));
        const auto server = must(make_disguise(options));
        for (const std::string& text : {short_packet, long_packet}) {
            DatagramBatch batch = batch_of(text);
            client->put_on(batch);
            EXPECT_EQ(batch[0].data.size(), text.size() + added);
            server->take_off(batch);
            ASSERT_EQ(batch.size(), 1);
            EXPECT_EQ(as_text(batch[0].data.data()), text);
        }
        DatagramBatch noise = batch_of("1234567");
        server->take_off(noise);
        EXPECT_TRUE(noise.empty());
    }
}

// The bytes are those of another implementation of BLAKE2b.
TEST(Disguise, MixesAsPeersDo) {
    DatagramBatch batch = batch_of(std::string("\0\0\0\0\0\0\0\0", 8) + std::string(32, '\0'));
    must(make_disguise({Kind::Salamander, "secret"}))->take_off(batch);
    EXPECT_EQ(to_hex(batch[0].data.data()),
              "7206c3fbfb3445d8fc54ff0f83543a4de60b9bacf64004925fb344666bf8285d");
}

TEST(Disguise, CutsHandshakesInPieces) {
    const DisguiseOptions options{Kind::Gecko, "secret"};
    const auto client = must(make_disguise(options));
    const auto server = must(make_disguise(options));
    const std::string text = "\xc0" + std::string(1199, 'x') + "end";
    for (int round = 0; round < 20; ++round) {
        DatagramBatch batch = batch_of(text);
        client->put_on(batch);
        EXPECT_GE(batch.size(), 2);
        for (const Datagram& piece : batch) {
            EXPECT_GE(piece.data.size(), 512);
            EXPECT_LE(piece.data.size(), 1200);
        }
        std::ranges::reverse(batch);  // any order will do
        server->take_off(batch);
        ASSERT_EQ(batch.size(), 1);
        EXPECT_EQ(as_text(batch[0].data.data()), text);
    }
    EXPECT_FALSE(make_disguise({Kind::Gecko, "secret", 1300}));
    EXPECT_FALSE(make_disguise({Kind::Gecko, "secret", 0, 2049}));
}

}  // namespace
}  // namespace torvale::quic
