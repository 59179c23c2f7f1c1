#include "base/ascii_domain.h"

#include <unicode/idna.h>

#include <memory>

namespace torvale {

std::optional<std::string> to_ascii_domain(std::string_view name) {
    UErrorCode status = U_ZERO_ERROR;
    static const std::unique_ptr<const icu::IDNA> idna(icu::IDNA::createUTS46Instance(
        UIDNA_NONTRANSITIONAL_TO_ASCII | UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ, status));
    if (!idna) return {};
    std::string ascii;
    icu::StringByteSink<std::string> sink(&ascii);
    icu::IDNAInfo info;
    idna->nameToASCII_UTF8({name.data(), int32_t(name.size())}, sink, info, status);
    if (U_FAILURE(status) || info.hasErrors()) return {};
    return ascii;
}

}  // namespace torvale
