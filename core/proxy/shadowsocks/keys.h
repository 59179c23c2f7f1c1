#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "proxy/shadowsocks/aead_stream.h"

// Both ends' methods and keys.
namespace torvale::shadowsocks {

struct Method {
    std::string_view name;  // in profiles
    Aead::Kind cipher;
    Edition edition = Edition::First;

    // Whether clients can name their user, which takes a cipher for single blocks.
    bool has_identities() const;
};

Result<const Method*> find_method(std::string_view name);

// What a password says. In the second edition it is the key itself, as text.
Result<std::shared_ptr<const AeadKey>> read_key(const Method& method, std::string_view password);

struct ClientKeys {
    std::shared_ptr<const AeadKey> own;

    // Of the servers on the way to the one that knows the user, the first one first.
    std::vector<std::shared_ptr<const AeadKey>> identities;
};

// A client's password may be a row of keys, with colons between them.
Result<ClientKeys> read_client_keys(const Method& method, std::string_view password);

// By which a server knows the user of a key.
using KeyHash = std::array<uint8_t, 16>;
KeyHash hash_key(const AeadKey& key);

}  // namespace torvale::shadowsocks
