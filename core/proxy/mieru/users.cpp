#include "proxy/mieru/users.h"

#include <algorithm>
#include <utility>

#include "base/clock_offset.h"

namespace torvale::mieru {

bool is_new_opening(Bytes start, UsedProofs& used) {
    constexpr std::chrono::minutes kHolds{6};  // its time tells later that it is old
    UsedProofs::Proof proof;
    std::ranges::copy(proof_of(start), proof.begin());
    const auto now = Clock::wall();
    return used.add(proof, now + kHolds, now);
}

Users::Users(const std::vector<Credential>& users, bool requires_hint,
             std::shared_ptr<const TrafficPattern> pattern)
    : requires_hint_(requires_hint), pattern_(std::move(pattern)) {
    for (const auto& [name, password] : users)
        users_.emplace_back(name, UserKey(name, password));
}

std::optional<Users::Found> Users::try_keys(User& user, const Nonce& nonce, Bytes sealed) {
    const auto window = UserKey::window_of(true_time());
    const std::lock_guard lock(user.mutex);
    if (user.window != window) {
        for (int i = 0; i < 3; ++i)
            user.keys[size_t(i)] = user.key.at(window + UserKey::Window(i - 1));
        user.window = window;
    }
    std::array<uint8_t, SegmentHead::kSize> head;
    const auto opening = std::ranges::find_if(user.keys, [&](const Key& key) {
        return Aead(Aead::Kind::XChaCha20Poly1305, key).open_into(head, nonce, {}, sealed);
    });
    if (opening == user.keys.end()) return {};
    return Found{*opening, user.name};
}

std::optional<Users::Found> Users::find(Bytes start, bool is_hinted) const {
    Nonce nonce;
    std::ranges::copy(start.first(nonce.size()), nonce.begin());
    const Bytes sealed = start.subspan(nonce.size(), Sealer::kSealedHead);
    for (User& user : users_)
        if (has_hint(user.name, nonce) == is_hinted)
            if (auto found = try_keys(user, nonce, sealed)) return found;
    return {};
}

std::optional<Users::Found> Users::find_hinted(Bytes start) const {
    return find(start, true);
}

std::optional<Users::Found> Users::find_among_all(Bytes start) const {
    if (requires_hint_) return {};
    return find(start, false);
}

size_t Users::keys() const {
    return requires_hint_ ? 0 : 3 * users_.size();
}

}  // namespace torvale::mieru
