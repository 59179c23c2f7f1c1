#pragma once

#include <openssl/ec_key.h>
#include <openssl/nid.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "crypto/hash.h"

namespace torvale::ssh {

// The curves that keys and key exchanges may use, by their names on the wire.
struct Curve {
    std::string_view name;
    std::string_view key_algorithm;
    int id;
    Hash hash;  // that goes with it

    static const Curve* find(std::string_view name);  // null: there is none
    static const Curve* find(const EC_KEY& key);
};

inline constexpr Curve kCurves[] = {
    {"nistp256", "ecdsa-sha2-nistp256", NID_X9_62_prime256v1, Hash::Sha256},
    {"nistp384", "ecdsa-sha2-nistp384", NID_secp384r1, Hash::Sha384},
    {"nistp521", "ecdsa-sha2-nistp521", NID_secp521r1, Hash::Sha512},
};

inline const Curve* Curve::find(std::string_view name) {
    const auto* found = std::ranges::find(kCurves, name, &Curve::name);
    return found == std::end(kCurves) ? nullptr : found;
}

inline const Curve* Curve::find(const EC_KEY& key) {
    const int id = EC_GROUP_get_curve_name(EC_KEY_get0_group(&key));
    const auto* found = std::ranges::find(kCurves, id, &Curve::id);
    return found == std::end(kCurves) ? nullptr : found;
}

// The public half of the key, as it goes over the wire.
inline std::vector<uint8_t> public_point(const EC_KEY& key) {
    std::vector<uint8_t> point(133);
    point.resize(EC_POINT_point2oct(EC_KEY_get0_group(&key), EC_KEY_get0_public_key(&key),
                                    POINT_CONVERSION_UNCOMPRESSED, point.data(), point.size(),
                                    nullptr));
    return point;
}

}  // namespace torvale::ssh
