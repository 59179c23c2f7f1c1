#pragma once

#include <string>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

struct CoreProgram {
    std::string path;
    std::string digest;  // what its file must have: SHA-256 in lower-case hexadecimal digits
};

Result<> check_digest(Bytes program, const std::string& digest);

// Reads the whole file.
Result<> verify(const CoreProgram& core);

}  // namespace torvale
