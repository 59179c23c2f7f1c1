#include "base/ascii_domain.h"

#include <unicode/idna.h>

#include <algorithm>
#include <memory>

#include "base/text.h"

namespace torvale {

namespace {

const icu::IDNA* idna() {
    UErrorCode status = U_ZERO_ERROR;
    static const std::unique_ptr<const icu::IDNA> made(icu::IDNA::createUTS46Instance(
        UIDNA_NONTRANSITIONAL_TO_ASCII | UIDNA_NONTRANSITIONAL_TO_UNICODE | UIDNA_CHECK_BIDI |
            UIDNA_CHECK_CONTEXTJ,
        status));
    return made.get();
}

}  // namespace

std::optional<std::string> to_ascii_domain(std::string_view name) {
    if (!idna()) return {};
    UErrorCode status = U_ZERO_ERROR;
    std::string ascii;
    icu::StringByteSink<std::string> sink(&ascii);
    icu::IDNAInfo info;
    idna()->nameToASCII_UTF8({name.data(), int32_t(name.size())}, sink, info, status);
    if (U_FAILURE(status) || info.hasErrors()) return {};
    return ascii;
}

std::string to_ascii_labels(std::string_view text) {
    if (is_ascii(text)) return std::string(text);
    std::string ascii;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of(".:*?"), text.size());
        const std::string_view label = text.substr(0, end);
        ascii += is_ascii(label) ? label : to_ascii_domain(label).value_or(std::string(label));
        if (end < text.size()) ascii += text[end];
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return ascii;
}

std::string to_unicode_domain(std::string_view name) {
    if (!idna()) return std::string(name);
    UErrorCode status = U_ZERO_ERROR;
    std::string written;
    icu::StringByteSink<std::string> sink(&written);
    icu::IDNAInfo info;
    idna()->nameToUnicodeUTF8({name.data(), int32_t(name.size())}, sink, info, status);
    return U_FAILURE(status) ? std::string(name) : written;
}

}  // namespace torvale
