#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/credential.h"
#include "proxy/shadowsocks/keys.h"

namespace torvale::shadowsocks {

struct User {
    std::string name;  // empty: without one
    std::shared_ptr<const AeadKey> key;
};

// Whom a listener knows. Clients of the second edition name their user, in a block that only the
// listener's own key opens; for those of the first, every key has to be tried.
class Users {
  public:
    static Result<Users> read(const Method& method, std::string_view password,
                              const std::vector<Credential>& users);

    bool is_single() const { return !server_key_ && all_.size() == 1 && all_[0].name.empty(); }
    bool have_identities() const { return server_key_ != nullptr; }
    const std::shared_ptr<const AeadKey>& server_key() const { return server_key_; }
    const std::vector<User>& all() const { return all_; }

    // How many bytes behind the salt of a stream tell the user, who is null for strangers.
    size_t proof_size() const { return have_identities() ? 16 : 2 + Aead::kTagSize; }
    const User* find(Bytes salt, Bytes proof) const;

    const User* find(const KeyHash& hash) const;

  private:
    std::vector<User> all_;
    std::shared_ptr<const AeadKey> server_key_;  // null: clients don't name their users
    std::map<KeyHash, size_t> by_hash_;
};

}  // namespace torvale::shadowsocks
