/*
 * Derives the secrets of a TLS 1.3 handshake as a chain of HKDF extractions, each taking its salt
 * from the one before. The constructor settles the handshake secrets of both sides and the master
 * secret from the hellos and the shared secret. `finished` and `application_secret` hash the
 * transcript as it stands when they are called, so their results depend on which messages were
 * added by then.
 */
#include "tls13/key_schedule.h"

#include "crypto/hkdf.h"

namespace torvale {

KeySchedule::KeySchedule(const RecordSuite& suite, Bytes shared_secret, Bytes client_hello,
                         Bytes server_hello)
    : suite_(suite), messages_(suite.hash) {
    add(client_hello);
    add(server_hello);
    const Digest nothing = hash_of(suite.hash, {});
    const Secret<64> zeros;
    // Zeros as long as the hash, 32 bytes for SHA-256, take the place of an absent pre-shared key.
    const Bytes no_key = Bytes(zeros).first(nothing.length);
    const Digest early = hkdf_extract(suite.hash, no_key, no_key);
    const Digest handshake =
        hkdf_extract(suite.hash, derive(early, "derived", nothing), shared_secret);
    client_ = derive(handshake, "c hs traffic", transcript());
    server_ = derive(handshake, "s hs traffic", transcript());
    master_ = hkdf_extract(suite.hash, derive(handshake, "derived", nothing), no_key);
}

Digest KeySchedule::derive(const Digest& secret, std::string_view label,
                           const Digest& context) const {
    Digest derived;
    derived.length = secret.length;
    hkdf_expand_label(suite_.hash, secret, label, context,
                      std::span(derived.bytes).first(derived.length));
    return derived;
}

Digest KeySchedule::finished(TlsSide side) const {
    const Digest key = derive(handshake_secret(side), "finished", {});
    return hmac_of(suite_.hash, key, transcript());
}

Digest KeySchedule::application_secret(TlsSide side) const {
    const char* label = side == TlsSide::Client ? "c ap traffic" : "s ap traffic";
    return derive(master_, label, transcript());
}

}  // namespace torvale
