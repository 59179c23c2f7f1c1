#pragma once

#include <memory>
#include <string_view>

#include "base/error.h"

struct ssl_ech_keys_st;

namespace torvale {

using EchKeySet = std::unique_ptr<ssl_ech_keys_st, void (*)(ssl_ech_keys_st*)>;

// The keys with which a server reads encrypted hellos, from a PEM section "ECH KEYS": private keys,
// each with the configuration that clients get.
Result<EchKeySet> read_ech_keys(std::string_view text);

}  // namespace torvale
