#include "tls13/key_exchange.h"

#include <algorithm>
#include <tuple>

namespace torvale {
namespace {

constexpr size_t kPublicKey = std::tuple_size_v<MlKemPublicKey>;
constexpr size_t kSealed = std::tuple_size_v<MlKemSealed>;

template <class Array>
Array take(Bytes bytes) {
    Array array;
    std::ranges::copy(bytes, array.begin());
    return array;
}

void add(SharedSecret* secret, Bytes part) {
    std::ranges::copy(part, secret->bytes.begin() + secret->length);
    secret->length += unsigned(part.size());
}

std::vector<uint8_t> joined(Bytes first, Bytes second) {
    std::vector<uint8_t> both(first.begin(), first.end());
    both.insert(both.end(), second.begin(), second.end());
    return both;
}

template <class Key, class PublicKey>
bool agree_with(const Key& key, Bytes share, SharedSecret* secret) {
    if (share.size() != std::tuple_size_v<PublicKey>) return false;
    const auto agreed = key.agree(take<PublicKey>(share));
    if (agreed) add(secret, *agreed);
    return agreed.has_value();
}

}  // namespace

std::vector<uint8_t> ClientKeys::share(KeyGroup group) const {
    if (group == KeyGroup::P256) return joined(p256->public_key(), {});
    if (group == KeyGroup::X25519) return joined(x25519.public_key(), {});
    return joined(ml_kem->public_key(), x25519.public_key());
}

std::optional<SharedSecret> ClientKeys::agree(KeyGroup group, Bytes share) const {
    SharedSecret secret;
    if (group == KeyGroup::P256 && p256) {
        if (agree_with<P256PrivateKey, P256PublicKey>(*p256, share, &secret)) return secret;
        return {};
    }
    if (group == KeyGroup::X25519MlKem768 && ml_kem && share.size() > kSealed) {
        add(&secret, ml_kem->open(take<MlKemSealed>(share.first(kSealed))));
        share = share.subspan(kSealed);
    } else if (group != KeyGroup::X25519) {
        return {};
    }
    if (agree_with<X25519PrivateKey, X25519PublicKey>(x25519, share, &secret)) return secret;
    return {};
}

std::optional<ServerShare> answer_share(KeyGroup group, Bytes share) {
    ServerShare answer;
    if (group == KeyGroup::P256) {
        const auto key = P256PrivateKey::generate();
        answer.share = joined(key.public_key(), {});
        if (agree_with<P256PrivateKey, P256PublicKey>(key, share, &answer.secret)) return answer;
        return {};
    }
    if (group == KeyGroup::X25519MlKem768 && share.size() > kPublicKey) {
        const auto sealed = ml_kem_seal(take<MlKemPublicKey>(share.first(kPublicKey)));
        if (!sealed) return {};
        answer.share = joined(sealed->sealed, {});
        add(&answer.secret, sealed->secret);
        share = share.subspan(kPublicKey);
    } else if (group != KeyGroup::X25519) {
        return {};
    }
    const auto key = X25519PrivateKey::generate();
    answer.share = joined(answer.share, key.public_key());
    if (agree_with<X25519PrivateKey, X25519PublicKey>(key, share, &answer.secret)) return answer;
    return {};
}

}  // namespace torvale
