#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/address.h"
#include "base/error.h"
#include "crypto/aead.h"

namespace torvale::openvpn {

// How the server wants this client to be set up.
struct PushReply {
    std::optional<std::chrono::seconds> ping;
    std::optional<std::chrono::seconds> ping_restart;
    std::vector<IpNetwork> addresses;
    std::vector<IpNetwork> routes;
    std::vector<IpAddress> dns_servers;
    std::vector<std::string> ciphers;
    std::string cipher;  // empty texts: not pushed
    std::string token_user;
    std::string token;  // in place of the password from now on
    std::optional<uint32_t> peer_id;
    bool redirects_gateway = false;
    bool blocks_ipv6 = false;
    bool goes_on = false;  // in another message

    void merge(PushReply next);
};

// What the server says on its control channel, each with a zero byte at its end.
struct AuthPending {
    std::chrono::seconds time;  // that the user has to prove himself in another way
};
struct Termination {
    std::string reason;
};
using ServerMessage = std::variant<PushReply, AuthPending, Termination>;

// The next message that means something, taken from the front of the text. Absent: there is none
// yet.
Result<std::optional<ServerMessage>> take_message(std::string& text);

// What seals the data: one algorithm for all, or AES with a mark beside it.
struct DataCipher {
    std::variant<Aead::Kind, size_t> what;  // the AES key's size
};

struct CipherChoice {
    std::string cipher;
    std::vector<std::string> data_ciphers;
    std::string fallback;  // may be empty
};

Result<DataCipher> choose_cipher(const CipherChoice& own, const PushReply& pushed);

}  // namespace torvale::openvpn
