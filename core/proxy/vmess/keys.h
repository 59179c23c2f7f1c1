#pragma once

#include <initializer_list>
#include <string_view>

#include "base/bytes.h"
#include "crypto/secret.h"
#include "crypto/uuid.h"

namespace torvale::vmess {

// Of a cipher, with where it starts.
struct Key {
    Secret<16> key;
    Secret<16> start;
};

// What a user proves himself with, made from his id.
Secret<16> user_key(const Uuid& id);

// The same in the old way of logging in.
Secret<16> old_user_key(const Uuid& id);

// A key out of another one. `purpose` and what follows it tell apart the keys that come from one.
Secret<16> derive_key(Bytes key, std::string_view purpose, std::initializer_list<Bytes> path = {});

// The key for what the server says, out of the one that the client has chosen for its own payload.
Key answer_key(const Key& body, bool is_old_way);

}  // namespace torvale::vmess
