/*
 * Feeds arbitrary bytes to the opening of second edition packets, once as a sealed packet and once
 * as the text within one, where valid timed words let them get past the first check.
 */
#include <algorithm>
#include <cstdlib>

#include "proxy/shadowsocks/packet.h"

using namespace torvale;
using namespace torvale::shadowsocks;

// What strangers send, and what those say who know the key.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const Bytes said{data, size};
    // One kind for each of PacketKey's two layouts.
    for (const Aead::Kind kind : {Aead::Kind::Aes128Gcm, Aead::Kind::ChaCha20Poly1305}) {
        const auto key = std::make_shared<const AeadKey>(
            AeadKey{kind, std::vector<uint8_t>(Aead::key_size(kind)), Edition::Of2022});
        const PacketKey packet_key(key);
        Buffer packet = Buffer::copy_of(said);
        if (const auto name = packet_key.open_name(packet))
            (void)packet_key.open_rest(packet_key.begin(name->session), packet);
    }
    for (const auto& answered : {std::optional<uint64_t>(), std::optional<uint64_t>(0)}) {
        std::vector<uint8_t> text = timed_words(answered ? Speaker::Server : Speaker::Client);
        text.insert(text.end(), said.begin(), said.end());
        Buffer packet = Buffer::copy_of(text);
        // At least the padding length and the address must have been taken off the input, so what
        // remains has to be shorter.
        if (take_packet_head(answered, packet) && packet.size() >= size) std::abort();
    }
    return 0;
}
