#pragma once

#include <array>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/credential.h"
#include "proxy/mieru/sealer.h"
#include "server/used_proofs.h"

namespace torvale::mieru {

// What a client begins with: the nonce and the sealed head.
inline constexpr size_t kStart = sizeof(Nonce) + Sealer::kSealedHead;

// What no two segments have in common.
inline Bytes proof_of(Bytes start) {
    return start.first(kStart).last(sizeof(UsedProofs::Proof));
}

// Whether nobody has opened a session with it before.
bool is_new_opening(Bytes start, UsedProofs& used);

// Those of a listener.
class Users {
  public:
    Users(const std::vector<Credential>& users, bool requires_hint,
          std::shared_ptr<const TrafficPattern> pattern);

    const std::shared_ptr<const TrafficPattern>& pattern() const { return pattern_; }

    struct Found {
        Key key;
        std::string name;
    };

    // Whose key opens what a client begins with. Its clock may be some minutes off. Most clients
    // give a hint; for the others all keys are tried, from any thread.
    std::optional<Found> find_hinted(Bytes start) const;
    std::optional<Found> find_among_all(Bytes start) const;
    size_t keys() const;  // that the latter tries

  private:
    struct User {
        std::string name;
        UserKey key;
        std::mutex mutex = {};
        UserKey::Window window{-1};  // that the keys are for, and for those before and behind it
        std::array<Key, 3> keys = {};
    };

    std::optional<Found> find(Bytes start, bool is_hinted) const;
    static std::optional<Found> try_keys(User& user, const Nonce& nonce, Bytes sealed);

    mutable std::deque<User> users_;  // which learn their keys as the time goes on
    const bool requires_hint_;
    const std::shared_ptr<const TrafficPattern> pattern_;
};

}  // namespace torvale::mieru
