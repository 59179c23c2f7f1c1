/*
 * Seals packets and opens them again, for both editions and with AES as well as ChaCha, and checks
 * that address and payload come back. Changed packets and answers to another session have to be
 * refused.
 */
#include "proxy/shadowsocks/packet.h"

#include <gtest/gtest.h>

#include "net/testing.h"

namespace torvale::shadowsocks {
namespace {

using testing::must;

// Port 53 is what makes PacketSender add padding.
const Address kPeer = SocketAddress{*IpAddress::parse("192.0.2.1"), 53};

Buffer text(std::string_view text) {
    return Buffer::copy_of(as_bytes(text));
}

std::shared_ptr<const AeadKey> key_of(std::string_view method) {
    const Method& known = *must(find_method(method));
    AeadKey key{known.cipher, std::vector<uint8_t>(Aead::key_size(known.cipher), 7), known.edition};
    return std::make_shared<const AeadKey>(std::move(key));
}

TEST(Packet, OfTheFirstEditionComesBackUnlessItWasChanged) {
    for (const char* method : {"aes-128-gcm", "chacha20-ietf-poly1305"})
        for (const size_t size : {0, 1, 1400, 65000}) {
            const std::string payload(size, 'x');
            const auto key = key_of(method);
            Buffer packet = text(payload);
            must(seal_packet(*key, kPeer, packet));
            // Copied while still sealed, since open_packet works in place.
            Buffer forged = Buffer::copy_of(packet.data());
            EXPECT_EQ(must(open_packet(*key, packet)), kPeer);
            EXPECT_TRUE(as_text(packet.data()) == payload);
            // The last byte belongs to the tag.
            forged.mutable_data().back() ^= 1;
            EXPECT_FALSE(open_packet(*key, forged));
        }
}

TEST(Packet, OfTheSecondEditionHidesTheLengthOfQuestionsForNames) {
    for (const char* method : {"2022-blake3-aes-256-gcm", "2022-blake3-chacha20-poly1305"}) {
        const auto key = std::make_shared<const PacketKey>(key_of(method));
        PacketSender sender(key, 5);
        // Payload sizes with the most padding each may get: 900 less the size, so 1, 0 and 890.
        for (const auto& [size, most] : {std::pair(899, 1), {900, 0}, {10, 890}}) {
            const std::string payload(size, 'x');
            Buffer packet = text(payload);
            must(sender.seal(77, kPeer, packet));
            const size_t whole = packet.size();
            const PacketName name = must(key->open_name(packet));
            EXPECT_EQ(name.session, sender.session());
            must(key->open_rest(key->begin(name.session), packet));
            // take_packet_head consumes what it reads, so the refusal is tried on a copy.
            Buffer other = Buffer::copy_of(packet.data());
            EXPECT_FALSE(take_packet_head(78, other));
            EXPECT_EQ(must(take_packet_head(77, packet)), kPeer);
            EXPECT_TRUE(as_text(packet.data()) == payload);
            // The name, the head with the answered session (9 + 8 + 2), the IPv4 address with its
            // port (1 + 4 + 2) and the tag, then the nonce of ChaCha. The prefix "2022-blake3-"
            // has 12 characters, so method[12] is the first letter of the cipher.
            const size_t fixed = 16 + 19 + 7 + 16 + (method[12] == 'c' ? 24 : 0);
            const size_t padding = whole - fixed - size;
            EXPECT_LE(padding, most);
            EXPECT_EQ(padding > 0, most > 0);
        }
    }
}

}  // namespace
}  // namespace torvale::shadowsocks
