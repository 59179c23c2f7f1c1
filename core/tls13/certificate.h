#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

struct evp_pkey_st;

// How a server proves who it is within the handshake of TLS 1.3.
namespace torvale {

inline constexpr uint16_t kEcdsaP256Sha256 = 0x0403;
inline constexpr uint16_t kEd25519 = 0x0807;

// Undoes what made a certificate message shorter; false unless `out` is filled just so.
bool expand_certificate(uint16_t algorithm, Bytes data, std::span<uint8_t> out);

// The bodies of the messages; the transcript is that of all messages before. Certificates are DER,
// the server's own first.
std::vector<uint8_t> write_certificate(Bytes certificate);
Result<std::vector<std::vector<uint8_t>>> read_certificates(Bytes body);
std::vector<uint8_t> write_proof(uint16_t algorithm, evp_pkey_st* key, Bytes transcript);

// What a server has signed the handshake with.
struct ServerProof {
    static Result<ServerProof> read(Bytes body, Bytes transcript);

    Result<> check(Bytes certificate) const;  // whether its key has signed
    Result<> check_ed25519(Bytes public_key) const;

    uint16_t algorithm;
    std::vector<uint8_t> signature;
    std::vector<uint8_t> content;  // that is signed
};

}  // namespace torvale
