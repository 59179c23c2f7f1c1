#include "tls/pem.h"

#include <fmt/format.h>
#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/mem.h>
#include <openssl/pem.h>

#include "base/base64.h"
#include "tls/library.h"

namespace torvale {

PemReader::PemReader(std::string_view text)
    : text_(BIO_new_mem_buf(text.data(), int(text.size())), BIO_free) {}

Result<std::optional<PemSection>> PemReader::next() {
    char* label = nullptr;
    char* header = nullptr;
    uint8_t* data = nullptr;
    long size = 0;
    if (!PEM_read_bio(text_.get(), &label, &header, &data, &size)) {
        const uint32_t error = ERR_peek_last_error();
        if (ERR_GET_LIB(error) == ERR_LIB_PEM && ERR_GET_REASON(error) == PEM_R_NO_START_LINE) {
            ERR_clear_error();
            return std::nullopt;
        }
        return fail(take_library_error(ErrorKind::InvalidData));
    }
    const bssl::UniquePtr<char> free_label(label), free_header(header);
    const bssl::UniquePtr<uint8_t> free_data(data);
    return PemSection{label, std::string(reinterpret_cast<char*>(data), size_t(size))};
}

std::string write_pem(std::string_view label, Bytes data, std::string_view line_end) {
    constexpr size_t kLine = 64;
    std::string text = fmt::format("-----BEGIN {}-----{}", label, line_end);
    const std::string body = to_base64(data);
    for (size_t at = 0; at < body.size(); at += kLine)
        text.append(body, at, kLine).append(line_end);
    return text + fmt::format("-----END {}-----{}", label, line_end);
}

}  // namespace torvale
