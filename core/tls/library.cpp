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

}  // namespace torvale
