#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"
#include "yaml/value.h"

namespace torvale {

struct ProviderFile {
    YamlSequence entries;  // each a mapping
    std::string left_out;  // tells people what else is there and can't be read; empty: nothing
};

// What is in the file of a proxy provider. `age_secret_key` opens an encrypted file and is empty
// for a provider without one. More content than `most` bytes is refused.
Result<ProviderFile> read_provider_file(std::string_view bytes, std::string_view age_secret_key,
                                        uint64_t most);

}  // namespace torvale
