#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "crypto/hash.h"
#include "net/stream.h"
#include "net/stream_reader.h"
#include "tls13/record_protection.h"

// ShadowTLS: client and server look on while the client shakes hands with another site, then go on
// with data of their own in what look like its records. The client proves that it knows the
// password by what it says (version 3) or has heard (version 2) until then.
namespace torvale {

// The next record whole, for as long as the reader is not asked for more.
Task<Result<Bytes>> need_record(StreamReader* reader);

// Version 3: what a client writes into the session id of its hello, which is all zeros yet, and
// whether it is there.
std::array<uint8_t, 32> prove_shadow_tls(std::string_view password, Bytes hello);
bool is_proven_shadow_tls(std::string_view password, Bytes hello);

// Version 3: the keys of a connection come from the site's random and the password.
class ShadowKeys {
  public:
    ShadowKeys(std::string_view password, Bytes site_random);

    Hmac of_site() const { return base_; }
    Hmac of_server() const { return Hmac(base_).add(as_bytes("S")); }
    Hmac of_client() const { return Hmac(base_).add(as_bytes("C")); }

    // Hides what the site says, and shows it again.
    void mask(std::span<uint8_t> content) const;

  private:
    const Hmac base_;
    const Digest mask_;
};

// The first bytes of a code over all that it was fed, without an end to it.
using ShadowTag = std::array<uint8_t, 4>;
ShadowTag tag_of(const Hmac& code);

// Whether a record of data continues a direction. If not, the code is of no more use.
bool take_tagged(Hmac* code, Bytes record);

// The connection behind the handshake. Version 3: each record's tag covers all before it.
struct TaggedKeys {
    Hmac writing;
    Hmac reading;
    std::optional<Hmac> late;  // of what the site has still sent meanwhile, which is dropped
};
std::unique_ptr<Stream> make_tagged_stream(std::unique_ptr<Stream> below, TaggedKeys keys,
                                           Buffer early);

// Version 2: bare records, of which the client's first begins with what it has heard. What opens
// with `late` is what the site has still sent.
using ShadowPrefix = std::array<uint8_t, 8>;
struct ClientProof {
    ShadowPrefix prefix;
    RecordProtection late;
};
std::unique_ptr<Stream> make_framed_stream(std::unique_ptr<Stream> below,
                                           std::optional<ClientProof> proof, Buffer early);

}  // namespace torvale
