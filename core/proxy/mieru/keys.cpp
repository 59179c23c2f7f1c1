#include "proxy/mieru/keys.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "crypto/hash.h"

namespace torvale::mieru {
namespace {

constexpr size_t kHinted = 16;  // bytes that the hint is made of
constexpr size_t kHint = 4;

Digest hint_of(std::string_view user, const Nonce& nonce) {
    return Hasher(Hash::Sha256).add(as_bytes(user)).add(Bytes(nonce).first(kHinted)).finish();
}

// PBKDF2 with HMAC-SHA256 for a key of one block.
Key stretch(Bytes secret, Bytes salt) {
    constexpr int kRounds = 64;
    constexpr uint8_t kBlock[] = {0, 0, 0, 1};
    const Hmac hmac(Hash::Sha256, secret);
    Digest round = Hmac(hmac).add(salt).add(kBlock).finish();
    Key key;
    std::ranges::copy(Bytes(round), key.begin());
    for (int i = 1; i < kRounds; ++i) {
        round = Hmac(hmac).add(round).finish();
        std::ranges::transform(key, Bytes(round), key.begin(), std::bit_xor());
    }
    return key;
}

}  // namespace

UserKey::UserKey(std::string_view name, std::string_view password) {
    constexpr uint8_t kBetween[] = {0};
    const Digest hash =
        Hasher(Hash::Sha256).add(as_bytes(password)).add(kBetween).add(as_bytes(name)).finish();
    std::ranges::copy(Bytes(hash), hash_.begin());
}

UserKey::Window UserKey::window_of(std::chrono::system_clock::time_point time) {
    constexpr std::chrono::seconds kHalf{60};
    return std::max(std::chrono::floor<Window>(time.time_since_epoch() + kHalf), Window(0));
}

Key UserKey::at(Window window) const {
    uint8_t seconds[8];
    write_big_endian(std::chrono::seconds(std::max(window, Window(0))).count(), seconds);
    return stretch(hash_, hash_of(Hash::Sha256, seconds));
}

const Nonce& NonceRun::next() {
    if (std::exchange(is_used_, true) && blocks_ == Blocks::OfStream)
        for (size_t i = nonce_.size(); i-- > 0 && ++nonce_[i] == 0;) {
        }
    return nonce_;
}

void add_hint(std::string_view user, Nonce& nonce) {
    if (user.empty()) return;
    std::ranges::copy(Bytes(hint_of(user, nonce)).first(kHint), nonce.end() - kHint);
}

bool has_hint(std::string_view user, const Nonce& nonce) {
    return !user.empty() &&
           std::ranges::equal(Bytes(hint_of(user, nonce)).first(kHint), Bytes(nonce).last(kHint));
}

}  // namespace torvale::mieru
