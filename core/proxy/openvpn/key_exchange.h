#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "crypto/secret.h"
#include "proxy/openvpn/control_packet.h"

namespace torvale::openvpn {

// The keys of both directions, out of which each cipher takes what it needs: outgoing cipher,
// outgoing mark, incoming cipher, incoming mark.
struct KeyBlock {
    static constexpr size_t kKey = 64;

    Secret<4 * kKey> bytes;

    Bytes outgoing_cipher() const { return Bytes(bytes).subspan(0, kKey); }
    Bytes outgoing_mark() const { return Bytes(bytes).subspan(kKey, kKey); }
    Bytes incoming_cipher() const { return Bytes(bytes).subspan(2 * kKey, kKey); }
    Bytes incoming_mark() const { return Bytes(bytes).subspan(3 * kKey, kKey); }
};

struct Credentials {
    std::string username;
    std::string password;
};

// What client and server say to each other first, inside TLS: random bytes for the keys, and who
// the client is.
class KeyExchange {
  public:
    KeyExchange();  // draws the client's

    std::vector<uint8_t> request(std::string_view options, const Credentials& credentials,
                                 std::string_view peer_info) const;

    // The keys, once the server's message is there: it is taken from the front of the text. Absent
    // before.
    Result<std::optional<KeyBlock>> finish(std::string& text, const SessionId& own,
                                           const SessionId& server) const;

  private:
    Secret<48> secret_;
    Secret<32> first_random_;
    Secret<32> second_random_;
};

}  // namespace torvale::openvpn
