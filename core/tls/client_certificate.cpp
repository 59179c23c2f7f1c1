#include "tls/client_certificate.h"

#include <fmt/format.h>

#include <utility>

#include "base/utf8.h"
#include "platform/home.h"
#include "tls/self_signed.h"

namespace torvale {
namespace {

constexpr uint64_t kLongestFile = 1024 * 1024;

// What a setting stands for: a PEM text, or the path of a file with one.
Result<std::string> load_text(const char* key, const std::string& setting, const Home* home) {
    if (setting.empty() || setting.contains("-----BEGIN ")) return setting;
    const auto read = [&]() -> Result<std::string> {
        if (!home) return fail(ErrorKind::NotFound, "there is no home directory");
        const auto path = home->resolve_for_profile(setting);
        if (!path) return fail(ErrorKind::InvalidInput, "path is not subpath of home directory");
        std::string text = TRY(home->read(*path, kLongestFile));
        if (const size_t valid = valid_utf8_length(text); valid < text.size())
            return fail(ErrorKind::InvalidData,
                        fmt::format("invalid UTF-8: no character at byte {}", valid));
        return text;
    };
    auto text = read();
    if (!text)
        return fail(Error(text.error().kind, std::make_shared<UnreadableFile>(
                                                 fmt::format("{}: {}", key, text.error().text()))));
    return text;
}

Result<std::pair<CertificateChain, PrivateKey>> read(const std::string& certificate_text,
                                                     const std::string& key_text) {
    auto chain = read_certificates(certificate_text);
    if (!chain) return fail(chain.error().while_doing("certificate"));
    if (chain->empty())
        return fail(ErrorKind::InvalidData, "certificate: no PEM certificate found");
    auto key = read_private_key(key_text);
    if (!key) return fail(key.error().while_doing("key"));
    return std::pair(*std::move(chain), *std::move(key));
}

}  // namespace

Result<std::shared_ptr<const CertifiedKey>> load_client_certificate(const TlsClientOptions& options,
                                                                    const Home* home) {
    if (options.client_certificate.empty() && options.client_key.empty()) return nullptr;
    if (options.certifies_itself) return certify_itself(TRY(read_private_key(options.client_key)));
    auto parts = read(TRY(load_text("certificate", options.client_certificate, home)),
                      TRY(load_text("private-key", options.client_key, home)));
    if (!parts)
        return fail(ErrorKind::InvalidInput, "parse certificate failed: " + parts.error().text());
    auto certificate = CertifiedKey::make(std::move(parts->first), std::move(parts->second));
    if (!certificate) return fail(certificate.error().while_doing("client certificate"));
    return certificate;
}

}  // namespace torvale
