#include "tls/library.h"

#include <openssl/err.h>

namespace torvale {

std::string LibraryError::text() const {
    const char* reason = ERR_reason_error_string(code);
    return reason ? reason : "unknown error";
}

Error take_library_error(ErrorKind kind) {
    const uint32_t code = ERR_peek_error();
    ERR_clear_error();
    return Error(kind, std::make_shared<LibraryError>(code));
}

Result<std::vector<uint8_t>> encode_alpn(const std::vector<std::string>& names) {
    std::vector<uint8_t> wire;
    for (const std::string& name : names) {
        if (name.empty() || name.size() > 255)
            return fail(ErrorKind::InvalidInput, "invalid ALPN protocol " + name);
        wire.push_back(uint8_t(name.size()));
        wire.insert(wire.end(), name.begin(), name.end());
    }
    return wire;
}

}  // namespace torvale
