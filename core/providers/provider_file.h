#pragma once

#include <cstdint>
#include <string_view>

#include "base/error.h"
#include "yaml/value.h"

namespace torvale {

// The entries in the file of a proxy provider, each a mapping. `age_secret_key` opens an encrypted
// file and is empty for a provider without one. More content than `most` bytes is refused.
Result<YamlSequence> read_provider_file(std::string_view bytes, std::string_view age_secret_key,
                                        uint64_t most);

}  // namespace torvale
