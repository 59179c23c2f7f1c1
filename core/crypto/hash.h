#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "base/bytes.h"
#include "crypto/secret.h"

struct env_md_ctx_st;
struct hmac_ctx_st;

namespace torvale {

enum class Hash : uint8_t { Md5, Sha1, Sha224, Sha256, Sha384, Sha512 };

// What a hash or a HMAC gives, of the length that belongs to the hash. It may be a key, so it is
// wiped when it goes away.
struct Digest {
    Secret<64> bytes;
    unsigned length = 0;

    operator Bytes() const { return {bytes.data(), length}; }
};

Digest hash_of(Hash hash, Bytes data);
Digest hmac_of(Hash hash, Bytes key, Bytes data);

// For data that comes in pieces. `finish` gives the hash of all pieces so far; more may follow.
class Hasher {
  public:
    explicit Hasher(Hash hash);
    Hasher(const Hasher& other);

    Hasher& add(Bytes data);
    Digest finish() const;

  private:
    std::unique_ptr<env_md_ctx_st, void (*)(env_md_ctx_st*)> context_;
};

class Hmac {
  public:
    Hmac(Hash hash, Bytes key);
    Hmac(const Hmac& other);

    Hmac& add(Bytes data);
    Digest finish() const;

  private:
    std::unique_ptr<hmac_ctx_st, void (*)(hmac_ctx_st*)> context_;
};

}  // namespace torvale
