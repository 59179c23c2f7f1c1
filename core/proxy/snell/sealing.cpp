#include "proxy/snell/sealing.h"

#include <sodium/crypto_pwhash_argon2id.h>

#include <algorithm>
#include <new>
#include <utility>

#include "base/random.h"
#include "crypto/secret.h"

namespace torvale::snell {

shadowsocks::AeadSequence begin(const Keys& keys, Bytes salt) {
    constexpr size_t kMemory = 8 * 1024, kPasses = 3;
    Secret<32> key;
    if (crypto_pwhash_argon2id(key.data(), key.size(), keys.psk.data(), keys.psk.size(),
                               salt.data(), kPasses, kMemory,
                               crypto_pwhash_argon2id_ALG_ARGON2ID13))
        throw std::bad_alloc();  // nothing else fails here
    const auto kind = keys.version == 1 ? Aead::Kind::ChaCha20Poly1305 : Aead::Kind::Aes128Gcm;
    return {kind, Bytes(key).first(Aead::key_size(kind))};
}

Sealing::Sealing(const Keys& keys, std::function<bool(Bytes)> admits)
    : keys_(keys), admits_(std::move(admits)) {
    fill_random(salt_);
}

shadowsocks::AeadSequence& Sealing::outgoing() {
    if (!outgoing_) outgoing_ = begin(keys_, salt_);
    return *outgoing_;
}

void Sealing::hear(Bytes salt) {
    std::ranges::copy(salt, heard_salt_.begin());
    incoming_ = begin(keys_, salt);
}

std::optional<Framing::Frame> Sealing::take_salt(Bytes bytes) {
    if (bytes.size() < salt_.size()) return {};
    hear(bytes.first(salt_.size()));
    return Framing::Frame{salt_.size(), {}};
}

Result<> Sealing::admit() {
    if (admits_ && !std::exchange(admits_, nullptr)(heard_salt_))
        return fail(ErrorKind::PermissionDenied, "replayed snell salt");
    return {};
}

Result<> Sealing::open(std::span<uint8_t> text_and_tag, Bytes associated) {
    const auto text = text_and_tag.first(text_and_tag.size() - kTag);
    if (!incoming_->open(text, text_and_tag.last<kTag>(), associated))
        return fail(ErrorKind::InvalidData, "snell authentication failed");
    return admit();
}

Result<> Sealing::open_into(std::span<uint8_t> out, Bytes text_and_tag) {
    if (!incoming_->open_into(out, text_and_tag))
        return fail(ErrorKind::InvalidData, "snell authentication failed");
    return admit();
}

std::unique_ptr<Framing> make_framing(const Keys& keys, std::function<bool(Bytes)> admits) {
    Sealing sealing(keys, std::move(admits));
    if (keys.version <= 3) return make_chunk_framing(std::move(sealing));
    return keys.version <= 5 ? make_padded_framing(std::move(sealing))
                             : make_shaped_framing(std::move(sealing));
}

}  // namespace torvale::snell
