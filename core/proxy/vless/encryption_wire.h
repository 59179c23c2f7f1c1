#pragma once

#include <cstdint>
#include <vector>

#include "net/stream.h"
#include "proxy/vless/encryption_keys.h"
#include "proxy/vless/encryption_options.h"

// What both ends of the handshake of VLESS's encryption have in common.
namespace torvale {

inline constexpr size_t kSealedLength = 2 + Aead::kTagSize;
inline constexpr size_t kSealedTicket = 16 + Aead::kTagSize;

// The keys that are drawn for one connection alone: for ML-KEM, and for X25519 behind it.
inline constexpr size_t kClientShare = sizeof(MlKemPublicKey) + sizeof(X25519PublicKey);
inline constexpr size_t kServerShare = sizeof(MlKemSealed) + sizeof(X25519PublicKey);

void add_sealed_length(size_t length, CountingAead& seal, std::vector<uint8_t>& message);

// So many bytes that only look like something.
void add_padding(size_t size, CountingAead& seal, std::vector<uint8_t>& message);

// Sends a message that ends with the plan's padding, in its pieces and with its pauses.
Task<Result<>> write_slowly(Stream* stream, std::vector<uint8_t> message, PaddingPlan plan);

SecretBytes joined(Bytes first, Bytes second);

}  // namespace torvale
