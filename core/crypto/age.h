#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "crypto/x25519.h"

// Files encrypted with age (age-encryption.org/v1) to an X25519 key, in their armored form.
namespace torvale {

bool is_age_file(std::string_view bytes);

// The secret keys in a text that has one on each line, as age-keygen writes it.
Result<std::vector<X25519PrivateKey>> parse_age_identities(std::string_view text);

// What the file holds, if one of the keys opens it. Longer content than `most` fails with
// `BudgetExceeded`.
Result<std::string> decrypt_age_file(std::string_view armored, std::string_view identities,
                                     uint64_t most = UINT64_MAX);

}  // namespace torvale
