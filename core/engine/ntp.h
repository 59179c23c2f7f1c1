#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>

#include "async/task.h"
#include "base/bytes.h"
#include "base/clock.h"
#include "base/error.h"
#include "dial/tunnel_dialer.h"
#include "profile/ntp_config.h"

namespace torvale {

// Stands in a question where the time would: only who has seen the question can answer it.
using NtpNonce = std::array<uint8_t, 8>;

std::array<uint8_t, 48> ntp_request(const NtpNonce& nonce);

// How far the clock is behind the server's: `sent` by that clock, `elapsed` until the reply came.
Result<std::chrono::nanoseconds> read_ntp_reply(Bytes reply, const NtpNonce& nonce,
                                                std::chrono::system_clock::time_point sent,
                                                Clock::duration elapsed);

// Keeps `clock_offset` current, and the system's clock right if that is wanted, until it is
// dropped.
Task<> run_ntp(NtpConfig config, std::weak_ptr<TunnelDialer> tunnel);

}  // namespace torvale
