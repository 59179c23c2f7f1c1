/*
 * Reads a listener's keys and finds out which user a stream belongs to. With a server key, the
 * client's identity block is decrypted to a key hash and looked up. Without one, each user's key
 * is tried on the start of the stream.
 */
#include "proxy/shadowsocks/users.h"

#include <algorithm>
#include <utility>

#include "crypto/aes.h"
#include "proxy/shadowsocks/opening.h"

namespace torvale::shadowsocks {

Result<Users> Users::read(const Method& method, std::string_view password,
                          const std::vector<Credential>& users) {
    Users read;
    const std::string name(method.name);
    // The one entry without a name is what makes is_single true.
    if (users.empty()) {
        read.all_.push_back({"", TRY(read_key(method, password))});
        return read;
    }
    if (method.edition == Edition::First && !password.empty())
        return fail(ErrorKind::InvalidInput,
                    "shadowsocks: password must be empty when users is set for method: " + name);
    if (method.edition == Edition::Of2022) {
        if (!method.has_identities())
            return fail(ErrorKind::Unsupported,
                        "shadowsocks: users is not supported for method: " + name);
        read.server_key_ = TRY(read_key(method, password));
    }
    for (const Credential& user : users) {
        std::string password = user.password;
        // 22 characters get two "=", 24 get none.
        if (read.server_key_) password.append(-password.size() % 4, '=');  // which may be missing
        auto key = read_key(method, password);
        if (!key) return fail(key.error().while_doing("shadowsocks: user " + user.user));
        // The index is that of the entry added next, so this has to come before push_back. If two
        // users have the same key, the later one is found.
        if (read.server_key_) read.by_hash_.insert_or_assign(hash_key(**key), read.all_.size());
        read.all_.push_back({user.user, std::move(*key)});
    }
    return read;
}

const User* Users::find(Bytes salt, Bytes proof) const {
    if (server_key_) {
        KeyHash hash;
        // The proof must not be longer than the hash, which holds for the 16 bytes of proof_size.
        std::ranges::copy(proof, hash.begin());
        Secret<32> place;
        const auto key = std::span<uint8_t>(place).first(server_key_->bytes.size());
        derive_2022_key(kIdentityPurpose, server_key_->bytes, salt, key);
        AesBlockDecipher(key).decrypt(hash);
        return find(hash);
    }
    const auto is_theirs = [&](const User& user) {
        // A fresh copy for each user, as opening works in place and would spoil the bytes for the
        // next key.
        std::array<uint8_t, 2> length{proof[0], proof[1]};
        return user.key->begin(salt).open(length, proof.last<Aead::kTagSize>());
    };
    const auto found = std::ranges::find_if(all_, is_theirs);
    return found == all_.end() ? nullptr : &*found;
}

const User* Users::find(const KeyHash& hash) const {
    const auto found = by_hash_.find(hash);
    // Points into all_, so it is valid only as long as these Users are.
    return found == by_hash_.end() ? nullptr : &all_[found->second];
}

}  // namespace torvale::shadowsocks
