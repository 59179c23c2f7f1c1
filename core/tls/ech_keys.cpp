#include "tls/ech_keys.h"

#include <fmt/format.h>
#include <openssl/bytestring.h>
#include <openssl/hpke.h>
#include <openssl/ssl.h>

#include <string>
#include <vector>

#include "base/base64.h"
#include "base/text.h"
#include "tls/library.h"

namespace torvale {
namespace {

constexpr uint16_t kVersion = 0xfe0d;

std::unexpected<Error> refuse(const char* reason) {
    return fail(ErrorKind::InvalidData, std::string("parse ECH keys: ") + reason);
}

// Nothing when the text isn't what it should be.
std::optional<std::vector<uint8_t>> decode(std::string_view text) {
    const auto opened = split_once(text, "-----BEGIN ");
    constexpr std::string_view kLabel = "ECH KEYS-----";
    if (!opened || !opened->second.starts_with(kLabel)) return {};
    const auto closed = split_once(opened->second.substr(kLabel.size()), "-----END ECH KEYS-----");
    if (!closed) return {};
    std::string_view rest = closed->second;
    if (rest.ends_with('\n')) rest.remove_suffix(1);
    if (rest.find_first_not_of(" \t\r") != rest.npos) return {};

    std::string body(closed->first);
    std::erase_if(body, [](char c) { return std::string_view(" \t\n\f\r").contains(c); });
    auto data = from_base64(body);
    if (!data) return {};
    return *std::move(data);
}

struct Entry {
    CBS key;
    CBS config;
    uint16_t kem;
};

Result<Entry> read_entry(CBS* data) {
    Entry entry;
    if (!CBS_get_u16_length_prefixed(data, &entry.key)) return refuse("error parsing private key");
    uint16_t version;
    uint8_t id;
    CBS content;
    const bool is_whole = CBS_get_u16_length_prefixed(data, &entry.config);
    CBS config = entry.config;
    if (!is_whole || !CBS_get_u16(&config, &version) || version != kVersion ||
        !CBS_get_u16_length_prefixed(&config, &content) || CBS_len(&config) != 0 ||
        !CBS_get_u8(&content, &id) || !CBS_get_u16(&content, &entry.kem))
        return refuse("error parsing config");
    return entry;
}

}  // namespace

Result<EchKeySet> read_ech_keys(std::string_view text) {
    const auto bytes = decode(text);
    if (!bytes) return fail(ErrorKind::InvalidData, "invalid ECH keys pem");
    CBS data(*bytes);
    std::vector<Entry> entries;
    while (CBS_len(&data) > 0)
        entries.push_back(TRY(read_entry(&data)));
    if (entries.empty()) return refuse("empty ECH keys");

    EchKeySet keys(SSL_ECH_KEYS_new(), SSL_ECH_KEYS_free);
    for (const auto& [secret, config, kem] : entries) {
        if (kem != EVP_HPKE_DHKEM_X25519_HKDF_SHA256)
            return fail(ErrorKind::Unsupported,
                        fmt::format("unsupported ECH HPKE KEM 0x{:04x}", kem));
        bssl::ScopedEVP_HPKE_KEY key;
        if (!EVP_HPKE_KEY_init(key.get(), EVP_hpke_x25519_hkdf_sha256(), CBS_data(&secret),
                               CBS_len(&secret)) ||
            !SSL_ECH_KEYS_add(keys.get(), 1, CBS_data(&config), CBS_len(&config), key.get()))
            return fail(
                take_library_error(ErrorKind::InvalidData).while_doing("boringssl ech key"));
    }
    return keys;
}

}  // namespace torvale
