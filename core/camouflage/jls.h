#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/credential.h"
#include "base/error.h"

// JLS: both ends prove that they know a password in the random of their hellos, over TCP or QUIC.
namespace torvale {

// Writes the proof into a whole hello of either end, in place of its random.
void prove_jls(const Credential& user, std::span<uint8_t> hello);

// Whether a hello carries the proof of this user.
bool is_proven_jls(const Credential& user, Bytes hello);

// What a proven server may choose; empty: it has chosen no protocol.
Result<> check_jls_protocol(const std::vector<std::string>& offered, const std::string& chosen);

}  // namespace torvale
