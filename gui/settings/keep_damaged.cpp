/*
 * Names the copy by a hash of what it holds, so meeting the same damage again gives the same name,
 * while other damage gets another copy.
 */
#include "settings/keep_damaged.h"

#include <sodium.h>

#include <array>
#include <string>

#include "base/bytes.h"
#include "base/hex.h"
#include "log/log.h"

namespace torvale {

void keep_damaged(const Home& home, const char* file, std::string_view content) {
    std::array<uint8_t, crypto_generichash_BYTES_MIN> digest;
    // 16 bytes give 32 hex digits; with no key, equal content hashes alike in every run.
    crypto_generichash(digest.data(), digest.size(), as_bytes(content).data(), content.size(),
                       nullptr, 0);
    const std::string copy = std::string(file) + ".damaged-" + to_hex(digest);
    const auto saved = home.save(copy.c_str(), as_bytes(content));
    if (saved)
        log_warning("{} can't be read, and begins anew; the old one is kept as {}", file, copy);
    else
        log_warning("{} can't be read, nor be kept: {}", file, saved.error().text());
}

}  // namespace torvale
