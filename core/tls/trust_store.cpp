#include "tls/trust_store.h"

#include <openssl/x509.h>
#include <openssl/x509v3.h>

#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <utility>

#include "base/clock.h"
#include "base/text.h"
#include "log/log.h"
#include "platform/files.h"
#include "tls/library.h"
#include "tls/pem.h"
#include "tls/public_roots.h"

namespace torvale {
namespace {

using Certificates = std::vector<bssl::UniquePtr<X509>>;

constexpr const char* kSystemBundle = "/etc/ssl/certs/ca-certificates.crt";
constexpr uint64_t kLongestBundle = 64 * 1024 * 1024;

void log_fault(const std::string& text) {
    log_warning("loading a system certificate failed: {}", text);
}

// Adds what can be read; gives the first error.
Result<> add_certificates(std::string_view pem, Certificates* list) {
    PemReader reader(pem);
    Result<> outcome;
    for (;;) {
        auto section = reader.next();
        if (section && !*section) return outcome;
        if (section && (*section)->label != "CERTIFICATE") continue;
        if (section) {
            const std::string& data = (*section)->data;
            auto* bytes = reinterpret_cast<const uint8_t*>(data.data());
            bssl::UniquePtr<X509> certificate(d2i_X509(nullptr, &bytes, long(data.size())));
            if (certificate) {
                list->push_back(std::move(certificate));
                continue;
            }
        }
        if (outcome)
            outcome =
                section ? fail(take_library_error(ErrorKind::InvalidData)) : fail(section.error());
    }
}

void add_file(const std::string& path, Certificates* list) {
    const auto text = read_file(path, kLongestBundle);
    const Result<> outcome = text ? add_certificates(*text, list) : fail(text.error());
    if (!outcome) log_fault(while_opening(path, outcome.error()).text());
}

bool may_prove_servers(X509* certificate) {
    const time_t now = std::chrono::system_clock::to_time_t(Clock::wall());
    if (X509_cmp_time(X509_get0_notBefore(certificate), const_cast<time_t*>(&now)) > 0 ||
        X509_cmp_time(X509_get0_notAfter(certificate), const_cast<time_t*>(&now)) < 0)
        return false;
    return X509_get_extended_key_usage(certificate) & (XKU_SSL_SERVER | XKU_ANYEKU);
}

Certificates read_system_roots() {
    Certificates list;
    const char* file = std::getenv("SSL_CERT_FILE");
    const char* folders = std::getenv("SSL_CERT_DIR");
    if (file) add_file(file, &list);
    if (folders) {
        for (std::string_view folder : Split(folders, ':')) {
            std::error_code error;
            for (const auto& entry : std::filesystem::directory_iterator(folder, error))
                if (entry.is_regular_file(error)) add_file(entry.path(), &list);
            if (error) log_fault(std::string(folder) + ": " + error.message());
        }
    }
    if (!file && !folders) add_file(kSystemBundle, &list);
    std::erase_if(list, [](const auto& entry) { return !may_prove_servers(entry.get()); });
    return list;
}

// Those that every store has. A certificate that comes from both sources is kept once.
const Certificates& common_roots() {
    static const auto* roots = [] {
        auto* list = new Certificates(read_system_roots());
        (void)add_certificates(public_roots(), list);
        return list;
    }();
    return *roots;
}

void add_custom(const std::string& pem, X509_STORE* store) {
    Certificates list;
    if (!add_certificates(pem, &list) || list.empty()) {
        // A key that somebody put beside the certificate must not reach the log.
        const bool is_secret = pem.contains("PRIVATE KEY");
        log_warning("{}\nadd error: add certificate failed", is_secret ? "(hidden)" : pem);
    }
    for (const auto& certificate : list)
        X509_STORE_add_cert(store, certificate.get());
}

}  // namespace

Result<std::shared_ptr<const TrustStore>> TrustStore::of_alone(std::string_view pem) {
    Certificates list;
    const auto outcome = add_certificates(pem, &list);
    if (list.empty())
        return outcome ? fail(ErrorKind::InvalidData, "no certificate") : fail(outcome.error());
    Authorities store(X509_STORE_new(), X509_STORE_free);
    for (const auto& certificate : list)
        X509_STORE_add_cert(store.get(), certificate.get());
    return std::shared_ptr<const TrustStore>(new TrustStore(std::move(store)));
}

std::shared_ptr<const TrustStore> TrustStore::with(std::vector<std::string> custom) {
    static std::mutex mutex;
    static std::vector<std::string> last_custom;
    static std::shared_ptr<const TrustStore> last;
    std::lock_guard lock(mutex);
    if (last && last_custom == custom) return last;

    Authorities store(X509_STORE_new(), X509_STORE_free);
    for (const auto& certificate : common_roots())
        X509_STORE_add_cert(store.get(), certificate.get());
    for (const std::string& pem : custom)
        add_custom(pem, store.get());
    last_custom = std::move(custom);
    last.reset(new TrustStore(std::move(store)));
    return last;
}

}  // namespace torvale
