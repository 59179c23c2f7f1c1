#include "ssh/key_exchange.h"

#include <openssl/bn.h>
#include <openssl/ec_key.h>
#include <openssl/ecdh.h>
#include <openssl/err.h>

#include <algorithm>
#include <utility>

#include "base/hex.h"
#include "base/random.h"
#include "crypto/library.h"
#include "crypto/ml_kem.h"
#include "crypto/x25519.h"
#include "ssh/curve.h"
#include "ssh/message.h"

namespace torvale::ssh {
namespace {

constexpr std::string_view kMethods[] = {
    "mlkem768x25519-sha256",       "curve25519-sha256",  "ecdh-sha2-nistp256",
    "ecdh-sha2-nistp384",          "ecdh-sha2-nistp521", "diffie-hellman-group14-sha256",
    "diffie-hellman-group14-sha1",
};

std::unexpected<Error> refuse() {
    return fail(ErrorKind::InvalidData, "the server's part of the key exchange is wrong");
}

std::vector<uint8_t> as_integer(Bytes secret) {
    return Writer().integer(secret).take();
}

std::vector<uint8_t> to_vector(Bytes bytes) {
    return {bytes.begin(), bytes.end()};
}

std::optional<Secret<32>> agree_on_x25519(const X25519PrivateKey& key, Bytes answer) {
    X25519PublicKey peer;
    if (answer.size() != peer.size()) return {};
    std::ranges::copy(answer, peer.begin());
    return key.agree(peer);
}

class Curve25519 final : public KeyExchange {
  public:
    explicit Curve25519(X25519PrivateKey key = X25519PrivateKey::generate())
        : KeyExchange(Hash::Sha256, to_vector(key.public_key())), key_(key) {}

    Result<std::vector<uint8_t>> agree(Bytes answer) const override {
        const auto secret = agree_on_x25519(key_, answer);
        if (!secret) return refuse();
        return as_integer(*secret);
    }

  private:
    const X25519PrivateKey key_;
};

// Two agreements at once: whoever breaks one still lacks the other.
class Hybrid final : public KeyExchange {
  public:
    explicit Hybrid(MlKemPrivateKey sealed = MlKemPrivateKey::generate(),
                    X25519PrivateKey curve = X25519PrivateKey::generate())
        : KeyExchange(Hash::Sha256, offer_of(sealed, curve)),
          sealed_(std::move(sealed)),
          curve_(curve) {}

    Result<std::vector<uint8_t>> agree(Bytes answer) const override {
        MlKemSealed sealed;
        if (answer.size() < sealed.size()) return refuse();
        std::ranges::copy(answer.first(sealed.size()), sealed.begin());
        const auto second = agree_on_x25519(curve_, answer.subspan(sealed.size()));
        if (!second) return refuse();
        return Writer().text(Hasher(hash()).add(sealed_.open(sealed)).add(*second).finish()).take();
    }

  private:
    static std::vector<uint8_t> offer_of(const MlKemPrivateKey& sealed,
                                         const X25519PrivateKey& curve) {
        Writer offer;
        offer.bytes(sealed.public_key());
        offer.bytes(curve.public_key());
        return offer.take();
    }

    const MlKemPrivateKey sealed_;
    const X25519PrivateKey curve_;
};

class OnCurve final : public KeyExchange {
  public:
    explicit OnCurve(const Curve& curve) : OnCurve(curve, make_key(curve)) {}

    Result<std::vector<uint8_t>> agree(Bytes answer) const override {
        const EC_GROUP* group = EC_KEY_get0_group(key_.get());
        const bssl::UniquePtr<EC_POINT> point(EC_POINT_new(group));
        if (!EC_POINT_oct2point(group, point.get(), answer.data(), answer.size(), nullptr)) {
            ERR_clear_error();
            return refuse();
        }
        Secret<66> secret;
        const int size =
            ECDH_compute_key(secret.data(), secret.size(), point.get(), key_.get(), nullptr);
        must_succeed(size > 0);
        return as_integer(Bytes(secret).first(size_t(size)));
    }

  private:
    using Key = bssl::UniquePtr<EC_KEY>;

    OnCurve(const Curve& curve, Key key)
        : KeyExchange(curve.hash, public_point(*key)), key_(std::move(key)) {}

    static Key make_key(const Curve& curve) {
        Key key(EC_KEY_new_by_curve_name(curve.id));
        must_succeed(key && EC_KEY_generate_key(key.get()));
        return key;
    }

    const Key key_;
};

// Among the powers of 2 modulo a prime that everybody knows.
class Group14 final : public KeyExchange {
  public:
    explicit Group14(Hash hash) : Group14(hash, make_exponent()) {}

    Result<std::vector<uint8_t>> agree(Bytes answer) const override {
        const Number peer(BN_bin2bn(answer.data(), answer.size(), nullptr));
        const Number most(BN_dup(&prime()));
        must_succeed(peer && most && BN_sub_word(most.get(), 1));
        if (BN_cmp(peer.get(), BN_value_one()) <= 0 || BN_cmp(peer.get(), most.get()) >= 0)
            return refuse();
        auto secret = power(*peer, *exponent_);
        auto written = as_integer(secret);
        wipe(secret);
        return written;
    }

  private:
    using Number = bssl::UniquePtr<BIGNUM>;

    Group14(Hash hash, Number exponent)
        : KeyExchange(hash, offer_of(*exponent)), exponent_(std::move(exponent)) {}

    static const BIGNUM& prime() {
        static const Number kPrime = [] {
            BIGNUM* number = nullptr;
            must_succeed(
                BN_hex2bn(&number,
                          "FFFFFFFFFFFFFFFFC90FDAA22168C234C4C6628B80DC1CD129024E088A67CC74"
                          "020BBEA63B139B22514A08798E3404DDEF9519B3CD3A431B302B0A6DF25F1437"
                          "4FE1356D6D51C245E485B576625E7EC6F44C42E9A637ED6B0BFF5CB6F406B7ED"
                          "EE386BFB5A899FA5AE9F24117C4B1FE649286651ECE45B3DC2007CB8A163BF05"
                          "98DA48361C55D39A69163FA8FD24CF5F83655D23DCA3AD961C62F356208552BB"
                          "9ED529077096966D670C354E4ABC9804F1746C08CA18217C32905E462E36CE3B"
                          "E39E772C180E86039B2783A2EC07A28FB5C55DF06F4C52C9DE2BCBF695581718"
                          "3995497CEA956AE515D2261898FA051015728E5A8AACAA68FFFFFFFFFFFFFFFF"));
            return Number(number);
        }();
        return *kPrime;
    }

    static std::vector<uint8_t> power(const BIGNUM& base, const BIGNUM& exponent) {
        const bssl::UniquePtr<BN_CTX> context(BN_CTX_new());
        const bssl::UniquePtr<BN_MONT_CTX> montgomery(
            BN_MONT_CTX_new_for_modulus(&prime(), context.get()));
        const Number result(BN_new());
        std::vector<uint8_t> bytes(BN_num_bytes(&prime()));
        must_succeed(montgomery && result &&
                     BN_mod_exp_mont_consttime(result.get(), &base, &exponent, &prime(),
                                               context.get(), montgomery.get()) &&
                     BN_bn2bin_padded(bytes.data(), bytes.size(), result.get()));
        return bytes;
    }

    static Number make_exponent() {
        Secret<64> bytes;
        fill_random(bytes);
        return Number(BN_bin2bn(bytes.data(), bytes.size(), nullptr));
    }

    // Travels as a number, whose sign has to be seen.
    static std::vector<uint8_t> offer_of(const BIGNUM& exponent) {
        const Number two(BN_new());
        must_succeed(two && BN_set_word(two.get(), 2));
        auto written = as_integer(power(*two, exponent));
        return {written.begin() + 4, written.end()};
    }

    const Number exponent_;
};

}  // namespace

std::span<const std::string_view> KeyExchange::methods() {
    return kMethods;
}

std::unique_ptr<KeyExchange> KeyExchange::begin(std::string_view method) {
    if (method.starts_with("mlkem")) return std::make_unique<Hybrid>();
    if (method.starts_with("curve25519")) return std::make_unique<Curve25519>();
    if (const Curve* curve = Curve::find(method.substr(method.rfind('-') + 1)))
        return std::make_unique<OnCurve>(*curve);
    return std::make_unique<Group14>(method.ends_with("sha256") ? Hash::Sha256 : Hash::Sha1);
}

}  // namespace torvale::ssh
