#include "proxy/vmess/keys.h"

#include <algorithm>
#include <cassert>
#include <span>
#include <vector>

#include "crypto/hash.h"

namespace torvale::vmess {
namespace {

Secret<16> first_half(Bytes bytes) {
    Secret<16> half;
    std::ranges::copy(bytes.first(half.size()), half.begin());
    return half;
}

Secret<16> hash_of_id(const Uuid& id, std::string_view purpose) {
    return first_half(Hasher(Hash::Md5).add(id.bytes).add(as_bytes(purpose)).finish());
}

// HMAC with a HMAC in place of the hash, and so on down to SHA-256. The last key is the outermost.
Digest nested_hmac(std::span<const Bytes> keys, Bytes message) {
    if (keys.empty()) return hash_of(Hash::Sha256, message);
    constexpr size_t kBlock = 64;
    const Bytes key = keys.back();
    assert(key.size() <= kBlock);
    const auto hash_with = [&](uint8_t pad, Bytes text) {
        std::vector<uint8_t> block(kBlock, pad);
        std::ranges::transform(key, block.begin(), [pad](uint8_t byte) { return byte ^ pad; });
        block.insert(block.end(), text.begin(), text.end());
        const Digest digest = nested_hmac(keys.first(keys.size() - 1), block);
        wipe(block);
        return digest;
    };
    return hash_with(0x5c, hash_with(0x36, message));
}

}  // namespace

Secret<16> user_key(const Uuid& id) {
    return hash_of_id(id, "c48619fe-8f02-49e0-b9e9-edf763e17e21");
}

Secret<16> old_user_key(const Uuid& id) {
    return hash_of_id(id, "16167dc8-16b6-4e6d-b8bb-65dd68113a81");
}

Secret<16> derive_key(Bytes key, std::string_view purpose, std::initializer_list<Bytes> path) {
    std::vector<Bytes> keys{as_bytes("VMess AEAD KDF"), as_bytes(purpose)};
    keys.insert(keys.end(), path);
    return first_half(nested_hmac(keys, key));
}

Key answer_key(const Key& body, bool is_old_way) {
    const Hash hash = is_old_way ? Hash::Md5 : Hash::Sha256;
    return {first_half(hash_of(hash, body.key)), first_half(hash_of(hash, body.start))};
}

}  // namespace torvale::vmess
