#include "ssh/chacha_poly.h"

#include <openssl/poly1305.h>

#include <algorithm>
#include <array>

#include "base/big_endian.h"
#include "crypto/stream_cipher.h"

namespace torvale::ssh {
namespace {

ChaChaCipher cipher_for(uint64_t number, Bytes key) {
    std::array<uint8_t, 8> nonce;
    write_big_endian(number, nonce);
    return {key, nonce};
}

// The cipher's first block is the key of the tag; the text gets those behind it.
Secret<64> take_tag_key(ChaChaCipher& cipher) {
    Secret<64> block;
    cipher.apply(block);
    return block;
}

std::array<uint8_t, ChaChaPoly::kTagSize> tag_of(Bytes text, const Secret<64>& key) {
    poly1305_state state;
    CRYPTO_poly1305_init(&state, key.data());
    CRYPTO_poly1305_update(&state, text.data(), text.size());
    std::array<uint8_t, ChaChaPoly::kTagSize> tag;
    CRYPTO_poly1305_finish(&state, tag.data());
    return tag;
}

}  // namespace

ChaChaPoly::ChaChaPoly(Bytes key) {
    std::ranges::copy(key.first(32), key_.begin());
    std::ranges::copy(key.subspan(32, 32), length_key_.begin());
}

void ChaChaPoly::apply_to_length(uint64_t number, std::span<uint8_t, 4> length) const {
    cipher_for(number, length_key_).apply(length);
}

void ChaChaPoly::seal(uint64_t number, std::span<uint8_t> packet, size_t readable) const {
    const auto text = packet.first(packet.size() - kTagSize);
    ChaChaCipher cipher = cipher_for(number, key_);
    const Secret<64> tag_key = take_tag_key(cipher);
    cipher.apply(text.subspan(readable));
    std::ranges::copy(tag_of(text, tag_key), packet.last(kTagSize).begin());
}

bool ChaChaPoly::open(uint64_t number, std::span<uint8_t> packet, size_t readable) const {
    const auto text = packet.first(packet.size() - kTagSize);
    ChaChaCipher cipher = cipher_for(number, key_);
    if (!is_equal_secret(tag_of(text, take_tag_key(cipher)), packet.last(kTagSize))) return false;
    cipher.apply(text.subspan(readable));
    return true;
}

}  // namespace torvale::ssh
