#pragma once

#include <memory>

#include "proxy/shadowsocks/keys.h"
#include "server/used_proofs.h"

// What the ends of the second edition tell each other first: when it is, and the server whom it
// answers.
namespace torvale::shadowsocks {

enum class Speaker : uint8_t { Client, Server };

// How far the clocks of the two ends may be apart.
inline constexpr std::chrono::seconds kTolerance{30};

inline constexpr std::string_view kIdentityPurpose = "shadowsocks 2022 identity subkey";

// The speaker and the time, with which also datagrams begin.
inline constexpr size_t kTimedSize = 9;
std::vector<uint8_t> timed_words(Speaker speaker);
Result<std::chrono::system_clock::time_point> check_timed_words(Speaker speaker, Bytes words);

std::unique_ptr<Opening> open_as_client(std::shared_ptr<const ClientKeys> keys);

// Takes no salt twice.
std::unique_ptr<Opening> open_as_server(std::shared_ptr<UsedProofs> used_salts);

}  // namespace torvale::shadowsocks
