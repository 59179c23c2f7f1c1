/*
 * Agrees on secrets over the curve P-256 by means of the cryptographic library. Failures that a
 * peer's bytes can cause are returned as absent; all others end the program.
 */
#include "crypto/p256.h"

#include <openssl/ec_key.h>
#include <openssl/ecdh.h>
#include <openssl/err.h>
#include <openssl/nid.h>

#include "crypto/library.h"

namespace torvale {

P256PrivateKey P256PrivateKey::generate() {
    Key key(EC_KEY_new_by_curve_name(NID_X9_62_prime256v1), EC_KEY_free);
    // A key that couldn't be allocated stops here, before anything is done with it.
    must_succeed(key && EC_KEY_generate_key(key.get()));
    return P256PrivateKey(std::move(key));
}

P256PublicKey P256PrivateKey::public_key() const {
    P256PublicKey point;
    // Gives the number of bytes written, which must be all 65: one for the form and 32 for each
    // coordinate.
    must_succeed(EC_POINT_point2oct(EC_KEY_get0_group(key_.get()),
                                    EC_KEY_get0_public_key(key_.get()),
                                    POINT_CONVERSION_UNCOMPRESSED, point.data(), point.size(),
                                    nullptr) == point.size());
    return point;
}

std::optional<Secret<32>> P256PrivateKey::agree(const P256PublicKey& peer) const {
    const EC_GROUP* group = EC_KEY_get0_group(key_.get());
    const bssl::UniquePtr<EC_POINT> point(EC_POINT_new(group));
    // Also fails for coordinates that aren't on the curve, so the private key is never used with
    // such a point.
    if (!EC_POINT_oct2point(group, point.get(), peer.data(), peer.size(), nullptr)) {
        // The library keeps errors in a queue for each thread; left there, this one could be taken
        // for that of a later call.
        ERR_clear_error();
        return {};
    }
    Secret<32> secret;
    // Without a derivation function the result is the bare x coordinate, 32 bytes.
    must_succeed(ECDH_compute_key(secret.data(), secret.size(), point.get(), key_.get(), nullptr) ==
                 int(secret.size()));
    return secret;
}

}  // namespace torvale
