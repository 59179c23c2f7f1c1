#include "camouflage/reality.h"

#include <openssl/bytestring.h>

#include <algorithm>
#include <vector>

#include "base/big_endian.h"
#include "crypto/hash.h"
#include "crypto/hkdf.h"

namespace torvale {
namespace {

// The note as it is sealed: a version that nobody looks at, the time and the short id.
using Note = std::array<uint8_t, 16>;
constexpr std::array<uint8_t, 4> kVersion = {1, 8, 2, 0};

constexpr uint8_t kEd25519[] = {0x2b, 0x65, 0x70};  // as certificates name it

}  // namespace

RealityKey::RealityKey(const Secret<32>& key, Bytes nonce)
    : key_(key), aead_(Aead::Kind::Aes256Gcm, key) {
    std::ranges::copy(nonce, nonce_.begin());
}

std::optional<RealityKey> RealityKey::derive(const X25519PrivateKey& own,
                                             const X25519PublicKey& peer,
                                             std::span<const uint8_t, 32> random) {
    const auto secret = own.agree(peer);
    if (!secret) return {};
    Secret<32> key;
    hkdf(Hash::Sha256, random.first(20), *secret, as_bytes("REALITY"), key);
    return RealityKey(key, random.last(12));
}

std::array<uint8_t, 32> RealityKey::seal(const RealityNote& note, Bytes hello) const {
    std::array<uint8_t, 32> sealed;
    std::ranges::copy(kVersion, sealed.begin());
    write_big_endian(note.time, std::span(sealed).subspan(4, 4));
    std::ranges::copy(note.short_id, sealed.begin() + 8);
    aead_.seal(nonce_, hello, sealed);
    return sealed;
}

std::optional<RealityNote> RealityKey::open(const ClientHello& hello) const {
    if (hello.session_id.size() != 32) return {};
    std::vector<uint8_t> blanked(hello.message.begin(), hello.message.end());
    std::fill_n(blanked.begin() + ClientHello::kSessionIdAt, 32, 0);
    std::array<uint8_t, 32> note;
    std::ranges::copy(hello.session_id, note.begin());
    if (!aead_.open(nonce_, blanked, note)) return {};
    RealityNote opened{big_endian<uint32_t>(std::span(note).subspan(4, 4)), {}};
    std::copy_n(note.begin() + 8, opened.short_id.size(), opened.short_id.begin());
    return opened;
}

std::array<uint8_t, 64> RealityKey::sign(Bytes public_key) const {
    return hmac_of(Hash::Sha512, key_, public_key).bytes;
}

std::optional<std::array<uint8_t, 32>> RealityKey::check(Bytes certificate) const {
    CBS data(certificate), whole, content, signature, key_info, algorithm, name, key;
    uint8_t unused_bits = 0;
    const bool has_key =
        CBS_get_asn1(&data, &whole, CBS_ASN1_SEQUENCE) &&
        CBS_get_asn1(&whole, &content, CBS_ASN1_SEQUENCE) &&
        CBS_get_asn1(&whole, nullptr, CBS_ASN1_SEQUENCE) &&
        CBS_get_asn1(&whole, &signature, CBS_ASN1_BITSTRING) &&
        CBS_get_u8(&signature, &unused_bits) && unused_bits == 0 &&
        // The version, the number, the algorithm, the issuer, the dates and the subject.
        CBS_get_optional_asn1(&content, nullptr, nullptr,
                              CBS_ASN1_CONTEXT_SPECIFIC | CBS_ASN1_CONSTRUCTED) &&
        CBS_get_asn1(&content, nullptr, CBS_ASN1_INTEGER) &&
        CBS_get_asn1(&content, nullptr, CBS_ASN1_SEQUENCE) &&
        CBS_get_asn1(&content, nullptr, CBS_ASN1_SEQUENCE) &&
        CBS_get_asn1(&content, nullptr, CBS_ASN1_SEQUENCE) &&
        CBS_get_asn1(&content, nullptr, CBS_ASN1_SEQUENCE) &&
        CBS_get_asn1(&content, &key_info, CBS_ASN1_SEQUENCE) &&
        CBS_get_asn1(&key_info, &algorithm, CBS_ASN1_SEQUENCE) &&
        CBS_get_asn1(&algorithm, &name, CBS_ASN1_OBJECT) &&
        CBS_mem_equal(&name, kEd25519, sizeof kEd25519) &&
        CBS_get_asn1(&key_info, &key, CBS_ASN1_BITSTRING) && CBS_get_u8(&key, &unused_bits) &&
        unused_bits == 0;
    std::array<uint8_t, 32> public_key;
    if (!has_key || !CBS_copy_bytes(&key, public_key.data(), public_key.size()) ||
        !is_equal_secret({CBS_data(&signature), CBS_len(&signature)}, sign(public_key)))
        return {};
    return public_key;
}

}  // namespace torvale
