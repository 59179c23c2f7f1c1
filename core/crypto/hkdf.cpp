/*
 * Derives keys with HKDF: hkdf_extract condenses a secret into a digest, and hkdf_expand stretches
 * that to the wanted length. hkdf runs both in turn, while hkdf_expand_label builds a TLS 1.3
 * `info` and then only expands, so its secret must already be an extracted or expanded one.
 */
#include "crypto/hkdf.h"

#include <openssl/hkdf.h>

#include <vector>

#include "crypto/library.h"

namespace torvale {

Digest hkdf_extract(Hash hash, Bytes salt, Bytes secret) {
    Digest extracted;
    // The library writes a size_t, while Digest keeps an unsigned.
    size_t length = 0;
    must_succeed(HKDF_extract(extracted.bytes.data(), &length, method_of(hash), secret.data(),
                              secret.size(), salt.data(), salt.size()));
    extracted.length = static_cast<unsigned>(length);
    return extracted;
}

void hkdf_expand(Hash hash, Bytes extracted, Bytes info, std::span<uint8_t> out) {
    must_succeed(HKDF_expand(out.data(), out.size(), method_of(hash), extracted.data(),
                             extracted.size(), info.data(), info.size()));
}

void hkdf(Hash hash, Bytes salt, Bytes secret, Bytes info, std::span<uint8_t> out) {
    hkdf_expand(hash, hkdf_extract(hash, salt, secret), info, out);
}

void hkdf_expand_label(Hash hash, Bytes secret, std::string_view label, Bytes context,
                       std::span<uint8_t> out) {
    constexpr std::string_view kPrefix = "tls13 ";
    std::vector<uint8_t> info;
    auto add_vector = [&](Bytes first, Bytes second) {
        // The length has to fit its one byte. The prefix takes 6 of the 255, which leaves 249 for
        // a label.
        must_succeed(first.size() + second.size() < 256);
        info.push_back(static_cast<uint8_t>(first.size() + second.size()));
        info.insert(info.end(), first.begin(), first.end());
        info.insert(info.end(), second.begin(), second.end());
    };
    // The output length comes first, high byte first: 16 bytes for "quic hp" with no context give
    // 0, 16, 13, "tls13 quic hp", 0.
    info = {static_cast<uint8_t>(out.size() >> 8), static_cast<uint8_t>(out.size())};
    add_vector(as_bytes(kPrefix), as_bytes(label));
    add_vector(context, {});
    hkdf_expand(hash, secret, info, out);
}

}  // namespace torvale
