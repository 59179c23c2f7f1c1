#include "service/core_program.h"

#include <sodium.h>

#include <array>
#include <cstdint>

#include "base/hex.h"
#include "platform/files.h"

namespace torvale {

Result<> check_digest(Bytes program, const std::string& digest) {
    std::array<uint8_t, crypto_hash_sha256_BYTES> found;
    crypto_hash_sha256(found.data(), program.data(), program.size());
    if (to_hex(found) == digest) return {};
    return fail(ErrorKind::InvalidData, "Core executable SHA256 mismatch");
}

Result<> verify(const CoreProgram& core) {
    std::vector<ShippedFile> files = core.helpers;
    files.push_back({core.path, core.digest});
    for (const ShippedFile& file : files)
        TRY(check_digest(as_bytes(TRY(read_file(file.path, UINT64_MAX))), file.digest));
    return {};
}

}  // namespace torvale
