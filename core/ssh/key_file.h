#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace torvale::ssh {

// The armoured part of a key file.
struct KeyBlock {
    std::string label;  // such as "RSA PRIVATE KEY"
    std::vector<uint8_t> data;

    // In the oldest form, how the data is encrypted; empty: it isn't.
    std::string cipher;
    std::vector<uint8_t> start;

    // The first one. White space around the lines doesn't matter.
    static Result<KeyBlock> read(std::string_view text);

    Result<> decrypt(std::string_view passphrase);  // the oldest form
};

}  // namespace torvale::ssh
