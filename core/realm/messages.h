#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "base/error.h"
#include "json/json.h"

// What clients, servers behind a NAT and the service between them say to each other.
namespace torvale::realm {

// That one side tells of itself. Whoever took more of them could be made to flood strangers.
inline constexpr size_t kMostAddresses = 8;
void keep_few(std::vector<SocketAddress>& addresses);

inline constexpr uint64_t kLifeOfRealm = 60;  // seconds, without a sign of its server

// What both ends of one meeting know, and the service that arranges it.
struct PunchSecret {
    std::array<uint8_t, 32> key{};
    std::array<uint8_t, 16> nonce{};  // tells one meeting from others

    static PunchSecret draw();
};

// One side's part in a meeting. A client asks for one with it, the server hears it as an event, and
// the client gets the server's in answer.
struct Meeting {
    std::vector<std::string> addresses;
    std::string nonce;  // hexadecimal, as the next one
    std::string obfs;

    void describe(json::Record& record) {
        record("addresses", addresses);
        record("nonce", nonce);
        record("obfs", obfs);
    }
};

struct Addresses {
    std::vector<std::string> addresses;

    void describe(json::Record& record) { record("addresses", addresses); }
};

struct TimeToLive {
    uint64_t ttl = kLifeOfRealm;

    void describe(json::Record& record) { record("ttl", ttl); }
};

// The other side of a meeting, as it has been read.
struct Peer {
    std::vector<SocketAddress> addresses;
    PunchSecret secret;
    std::string nonce;  // as it was written
};

// Addresses that are none are left out or end it all.
enum class BadAddresses : uint8_t { Skip, Refuse };
Result<Peer> read_peer(std::string_view json, BadAddresses bad);

Meeting meeting_of(std::span<const SocketAddress> own, const PunchSecret& secret);

std::vector<std::string> texts_of(std::span<const SocketAddress> addresses);

// A part of a request's path.
std::string encode_segment(std::string_view text);

// Why the service refuses a request, as clients know it.
struct Reason {
    uint16_t status;
    std::string_view code;
    std::string_view message;
};
inline constexpr Reason kInvalidJson{400, "bad_request", "invalid json"};
inline constexpr Reason kInvalidRealmToken{401, "invalid_token", "invalid realm token"};
inline constexpr Reason kInvalidSessionToken{401, "invalid_token", "invalid session token"};
inline constexpr Reason kUnknownPath{404, "not_found", "unknown path"};
inline constexpr Reason kMethodNotAllowed{405, "bad_request", "method not allowed"};
inline constexpr Reason kRealmTaken{409, "realm_taken", "realm already registered"};
inline constexpr Reason kTooManyRealms{429, "realm_limit_reached", "global realm limit reached"};
inline constexpr Reason kTooManyOfIp{429, "ip_limit_reached", "per-ip realm limit reached"};
inline constexpr Reason kRealmNotFound{404, "realm_not_found", "realm not registered"};
inline constexpr Reason kAttemptNotFound{404, "attempt_not_found", "no pending attempt for nonce"};
inline constexpr Reason kTooManyAttempts{503, "rate_limited",
                                         "too many in-flight connect attempts"};
inline constexpr Reason kTooManyEvents{503, "rate_limited", "server event buffer full"};

struct Refusal final : ErrorCause {
    Refusal(const Reason& reason)
        : status(reason.status), code(reason.code), message(reason.message) {}
    std::string text() const override { return message; }

    const uint16_t status;
    const std::string code;
    const std::string message;
};

std::unexpected<Error> refuse(const Reason& reason);
std::unexpected<Error> refuse_request(std::string_view message);  // with status 400

}  // namespace torvale::realm
