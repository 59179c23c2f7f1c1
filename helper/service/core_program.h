#pragma once

#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

struct ShippedFile {
    std::string path;
    std::string digest;  // what it must have: SHA-256 in lower-case hexadecimal digits
};

struct CoreProgram {
    std::string path;
    std::string digest;
    std::vector<ShippedFile> helpers = {};  // programs that the core starts
};

Result<> check_digest(Bytes program, const std::string& digest);

// Reads the whole files.
Result<> verify(const CoreProgram& core);

}  // namespace torvale
