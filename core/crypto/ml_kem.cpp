/*
 * Seals and opens shared secrets with arithmetic on polynomials of 256 numbers below 3329. The
 * private key's constructor grows a secret vector and the public key from a seed. Sealing unpacks
 * that public key, hashes a random message with it into a secret and new randomness, and encrypts
 * the message with the latter. Opening recovers the message, derives both again and encrypts once
 * more to see whether the same bytes come out. Products are taken in transformed form, in which
 * the matrix and the vectors s and t stay; what is added to a product must be in the same form as
 * it.
 */
#include "crypto/ml_kem.h"

#include <algorithm>
#include <array>

#include "base/random.h"
#include "crypto/keccak.h"

// Nothing here branches, divides or looks something up by a secret number.
namespace torvale {
namespace {

constexpr uint16_t kPrime = 3329;
constexpr size_t kDegree = 256;
constexpr size_t kRank = 3;
constexpr unsigned kBitsOfU = 10, kBitsOfV = 4;
constexpr size_t kSizeOfU = kRank * kBitsOfU * kDegree / 8;

// Numbers below the prime.
constexpr uint16_t reduce_once(uint16_t a) {
    // Below the prime this wraps around and sets the top bit, which then adds the prime again
    // without a branch: 3328 becomes 65535 and 3328 again, 3330 becomes 1. The input must be below
    // twice the prime.
    const uint16_t x = a - kPrime;
    return x + (x >> 15) * kPrime;
}
constexpr uint32_t divide(uint32_t a) {  // may be one too little
    // 5039 / 2^24 is slightly less than 1 / 3329. Up to twice the prime's square the error stays
    // below one, so the quotient is right or one too little.
    return uint32_t((uint64_t{a} * 5039) >> 24);
}
constexpr uint16_t reduce(uint32_t a) {  // up to the prime's square and twice that
    // With the quotient one too little, the rest is still below twice the prime, which is what
    // reduce_once can take.
    return reduce_once(uint16_t(a - divide(a) * kPrime));
}
constexpr uint16_t add(uint16_t a, uint16_t b) {
    return reduce_once(a + b);
}
constexpr uint16_t subtract(uint16_t a, uint16_t b) {
    // The prime is added first so that the difference can't be negative: it lies between 1 and
    // twice the prime less one.
    return reduce_once(a - b + kPrime);
}
constexpr uint16_t multiply(uint16_t a, uint16_t b) {
    return reduce(uint32_t{a} * b);
}

// Wipes itself, as many of them hold secrets. With the copies declared there is no move, so
// passing one by value makes a copy that wipes its own numbers.
struct Polynomial : std::array<uint16_t, kDegree> {
    Polynomial() : std::array<uint16_t, kDegree>{} {}
    Polynomial(const Polynomial&) = default;
    Polynomial& operator=(const Polynomial&) = default;
    ~Polynomial() { wipe({reinterpret_cast<uint8_t*>(data()), sizeof(*this)}); }

    Polynomial& operator+=(const Polynomial& other) {
        for (size_t i = 0; i < kDegree; ++i)
            (*this)[i] = add((*this)[i], other[i]);
        return *this;
    }
};
using Vector = std::array<Polynomial, kRank>;

// The powers of 17, a root of unity, from `offset` on in steps of `factor`, with the bits of their
// exponents reversed.
constexpr std::array<uint16_t, 128> powers(unsigned factor, unsigned offset) {
    std::array<uint16_t, 128> powers{};
    for (unsigned i = 0; i < powers.size(); ++i) {
        unsigned exponent = 0;
        // Reverses seven bits: 1 becomes 64, so that entry 1 of kRoots is 17^64.
        for (unsigned bit = 0; bit < 7; ++bit)
            exponent |= (i >> bit & 1) << (6 - bit);
        powers[i] = 1;
        for (unsigned j = 0; j < factor * exponent + offset; ++j)
            powers[i] = multiply(powers[i], 17);
    }
    return powers;
}
constexpr auto kRoots = powers(1, 0);
// Entry i is 17^(2 * reversed i + 1): 17 first, then 17^129, which is -17 or 3312. The pairs left
// by the transform are multiplied modulo X^2 minus these.
constexpr auto kOddRoots = powers(2, 1);

// Into the form in which polynomials are multiplied, and back.
Polynomial transform(Polynomial f) {
    // Entry 0 is skipped. The seven rounds use 1 + 2 + 4 + ... + 64 = 127 roots, one for each
    // block, in the order of the table.
    size_t root = 1;
    // Ends at pairs and not at single numbers, because modulo 3329 there are roots of unity of
    // order 256 but none of order 512.
    for (size_t length = 128; length >= 2; length /= 2) {
        for (size_t start = 0; start < kDegree; start += 2 * length) {
            const uint16_t by = kRoots[root++];
            for (size_t i = start; i < start + length; ++i) {
                const uint16_t other = multiply(by, f[i + length]);
                f[i + length] = subtract(f[i], other);
                f[i] = add(f[i], other);
            }
        }
    }
    return f;
}

Polynomial transform_back(Polynomial f) {
    // Undoes the rounds from the last to the first, so the roots are read backwards, too.
    size_t root = 127;
    for (size_t length = 2; length <= 128; length *= 2) {
        for (size_t start = 0; start < kDegree; start += 2 * length) {
            const uint16_t by = kRoots[root--];
            for (size_t i = start; i < start + length; ++i) {
                const uint16_t other = f[i];
                f[i] = add(other, f[i + length]);
                // The inverse of a root is the negative of another one in the table. Subtracting
                // in this order supplies the sign, so no second table is needed.
                f[i + length] = multiply(by, subtract(f[i + length], other));
            }
        }
    }
    // Each of the seven rounds has doubled the numbers, which makes 128 in all. 128 * 3303 =
    // 422784 = 127 * 3329 + 1.
    for (uint16_t& number : f)
        number = multiply(number, 3303);  // 128 divides it to 1
    return f;
}

// Both must be in transformed form. Each pair is a polynomial a0 + a1 X, and X^2 is replaced by
// the pair's odd root.
Polynomial product(const Polynomial& a, const Polynomial& b) {
    Polynomial product;
    for (size_t i = 0; i < kDegree; i += 2) {
        // Reduced before it meets the root: three factors below the prime would overflow 32 bits,
        // while the sums below stay under twice the prime's square, as reduce requires.
        const uint32_t odd = multiply(a[i + 1], b[i + 1]);
        product[i] = reduce(uint32_t{a[i]} * b[i] + odd * kOddRoots[i / 2]);
        product[i + 1] = reduce(uint32_t{a[i]} * b[i + 1] + uint32_t{a[i + 1]} * b[i]);
    }
    return product;
}

Polynomial product(const Vector& a, const Vector& b) {
    Polynomial sum;
    for (size_t i = 0; i < kRank; ++i)
        sum += product(a[i], b[i]);
    return sum;
}

// The public matrix that a key's last bytes stand for.
Polynomial matrix_at(Bytes seed, size_t row, size_t column) {
    // The column goes first; changing the order would give the transposed matrix and other keys.
    const uint8_t place[] = {uint8_t(column), uint8_t(row)};
    Keccak source = Keccak::shake128();
    source.add(seed).add(place);
    Polynomial f;
    // Three bytes give two numbers of 12 bits. Those from 3329 up are dropped, not reduced, so
    // that all remaining values are equally likely. How often this loops depends on the seed,
    // which is public.
    for (size_t filled = 0; filled < kDegree;) {
        uint8_t bytes[3];
        source.give(bytes);
        const uint16_t drawn[] = {uint16_t(bytes[0] | (bytes[1] & 15) << 8),
                                  uint16_t(bytes[1] >> 4 | bytes[2] << 4)};
        for (const uint16_t number : drawn)
            if (number < kPrime && filled < kDegree) f[filled++] = number;
    }
    return f;
}

// Small numbers of both signs, which the seed and the count determine.
Polynomial noise(Bytes seed, uint8_t count) {
    Secret<kDegree / 2> bytes;
    Keccak::shake256().add(seed).add({&count, 1}).give(bytes);
    Polynomial f;
    for (size_t i = 0; i < kDegree; ++i) {
        // Four bits make one number: the sum of two less the sum of the other two, from -2 to 2.
        // Bits 1100 give 0 - 2, kept as 3327.
        const unsigned bits = bytes[i / 2] >> (i % 2 * 4);
        f[i] = subtract((bits & 1) + (bits >> 1 & 1), (bits >> 2 & 1) + (bits >> 3 & 1));
    }
    return f;
}

// Takes the counts from `first` to `first` + 2. Under one seed no count may be used twice, or the
// noise would repeat.
Vector noise_vector(Bytes seed, uint8_t first) {
    Vector vector;
    for (size_t i = 0; i < kRank; ++i)
        vector[i] = noise(seed, uint8_t(first + i));
    return vector;
}

// Numbers of so many bits each, one behind the other.
void pack(const Polynomial& f, unsigned bits, std::span<uint8_t> out) {
    uint32_t held = 0;
    unsigned count = 0;
    auto next = out.begin();
    for (const uint16_t number : f) {
        held |= uint32_t{number} << count;
        for (count += bits; count >= 8; count -= 8, held >>= 8)
            *next++ = uint8_t(held);
    }
}

// With 12 bits a number can be as high as 4095. Whoever unpacks foreign bytes must check them
// against the prime before calculating.
Polynomial unpack(Bytes data, unsigned bits) {
    Polynomial f;
    uint32_t held = 0;
    unsigned count = 0;
    auto next = data.begin();
    for (uint16_t& number : f) {
        for (; count < bits; count += 8)
            held |= uint32_t{*next++} << count;
        number = held & ((1 << bits) - 1);
        held >>= bits;
        count -= bits;
    }
    return f;
}

// Rounds to so many bits, and back.
Polynomial compress(Polynomial f, unsigned bits) {
    for (uint16_t& number : f) {
        const uint32_t scaled = uint32_t{number} << bits;
        // The quotient may be one too little, so the rest can reach almost twice the prime. Each
        // of the next two lines adds one if the rest is above half the prime, or above one and a
        // half: the subtraction then wraps and sets the top bit. For one bit, 832 gives the rest
        // 1664 and stays 0, 833 gives 1666 and becomes 1.
        uint32_t quotient = divide(scaled);
        const uint32_t rest = scaled - quotient * kPrime;
        quotient += (kPrime / 2 - rest) >> 31;
        quotient += (kPrime + kPrime / 2 - rest) >> 31;
        // What is rounded up past the top starts again at 0, as the numbers form a circle: for one
        // bit, 2497 gives 2 and thus 0.
        number = quotient & ((1 << bits) - 1);
    }
    return f;
}

Polynomial expand(Polynomial f, unsigned bits) {
    for (uint16_t& number : f) {
        const uint32_t scaled = uint32_t{number} * kPrime;
        // Adds the highest bit shifted out, which rounds to the nearest: a single 1 bit becomes
        // 1664 + 1 = 1665, about half the prime.
        number = uint16_t((scaled >> bits) + (scaled >> (bits - 1) & 1));
    }
    return f;
}

constexpr size_t kPackedSize = 12 * kDegree / 8;

struct PublicParts {
    Vector t;
    std::array<uint8_t, 32> seed;  // of the matrix
    std::array<uint8_t, 32> hash;  // of the whole key
};

// Doesn't check that the numbers are below the prime; ml_kem_seal does that for foreign keys.
PublicParts take_apart(const MlKemPublicKey& key) {
    PublicParts parts;
    for (size_t i = 0; i < kRank; ++i)
        parts.t[i] = unpack(Bytes(key).subspan(i * kPackedSize, kPackedSize), 12);
    std::ranges::copy(Bytes(key).last(32), parts.seed.begin());
    Keccak::sha3_256().add(key).give(parts.hash);
    return parts;
}

// Draws nothing itself: the same key, message and random bytes give the same result, on which
// `open` relies. The noise takes the counts 0 to 2, 3 to 5 and 6.
MlKemSealed encrypt(const PublicParts& key, Bytes message, Bytes random) {
    Vector y = noise_vector(random, 0);
    std::ranges::transform(y, y.begin(), transform);
    const Vector errors = noise_vector(random, kRank);
    MlKemSealed sealed;
    for (size_t i = 0; i < kRank; ++i) {
        Vector column;
        // Row and column are exchanged against the making of the key. Only with the transposed
        // matrix do the large terms cancel out when opening.
        for (size_t j = 0; j < kRank; ++j)
            column[j] = matrix_at(key.seed, j, i);
        Polynomial u = transform_back(product(column, y));
        // Added after transforming back, so these errors are never transformed.
        u += errors[i];
        pack(compress(u, kBitsOfU), kBitsOfU,
             std::span(sealed).subspan(i * kSizeOfU / kRank, kSizeOfU / kRank));
    }
    Polynomial v = transform_back(product(key.t, y));
    v += noise(random, 2 * kRank);
    // Each bit of the message becomes 0 or 1665, far enough apart to be told from the noise later.
    v += expand(unpack(message, 1), 1);
    pack(compress(v, kBitsOfV), kBitsOfV, std::span(sealed).subspan(kSizeOfU));
    return sealed;
}

// The secret, and what the message is encrypted with.
Secret<64> derive(Bytes message, const PublicParts& key) {
    Secret<64> keys;
    Keccak::sha3_512().add(message).add(key.hash).give(keys);
    return keys;
}

}  // namespace

std::optional<MlKemAnswer> ml_kem_seal(const MlKemPublicKey& peer) {
    Secret<32> random;
    fill_random(random);
    return ml_kem_seal(peer, random);
}

std::optional<MlKemAnswer> ml_kem_seal(const MlKemPublicKey& peer,
                                       std::span<const uint8_t, 32> random) {
    const PublicParts key = take_apart(peer);
    // Twelve bits can hold 3329 to 4095, too, which the arithmetic above doesn't expect.
    for (const Polynomial& f : key.t)
        if (std::ranges::max(f) >= kPrime) return {};
    const Secret<64> keys = derive(random, key);
    MlKemAnswer answer{encrypt(key, random, Bytes(keys).last(32)), {}};
    std::ranges::copy(Bytes(keys).first(32), answer.secret.begin());
    return answer;
}

// `s` stays in transformed form. The public parts are kept so that opening needn't unpack and hash
// the key each time.
struct MlKemPrivateKey::Parts {
    Vector s;
    Secret<32> reject;  // makes the secrets of what wasn't sealed for us
    MlKemPublicKey public_key;
    PublicParts public_parts;
};

// Defined here because the unique_ptr needs the complete `Parts` to destroy it. A key that was
// moved from has none and can't be used.
MlKemPrivateKey::MlKemPrivateKey(MlKemPrivateKey&&) noexcept = default;
MlKemPrivateKey& MlKemPrivateKey::operator=(MlKemPrivateKey&&) noexcept = default;
MlKemPrivateKey::~MlKemPrivateKey() = default;

MlKemPrivateKey MlKemPrivateKey::generate() {
    Secret<64> seed;
    fill_random(seed);
    return MlKemPrivateKey(seed);
}

MlKemPrivateKey::MlKemPrivateKey(std::span<const uint8_t, 64> seed)
    : parts_(std::make_unique<Parts>()) {
    Secret<64> seeds;  // of the matrix and of the noise
    constexpr uint8_t kRankByte = kRank;
    // The rank is hashed along, so the same seed would give unrelated keys at another rank.
    Keccak::sha3_512().add(seed.first(32)).add({&kRankByte, 1}).give(seeds);
    const Bytes matrix = Bytes(seeds).first(32), random = Bytes(seeds).last(32);

    parts_->s = noise_vector(random, 0);
    std::ranges::transform(parts_->s, parts_->s.begin(), transform);
    Vector errors = noise_vector(random, kRank);
    for (size_t i = 0; i < kRank; ++i) {
        Vector row;
        for (size_t j = 0; j < kRank; ++j)
            row[j] = matrix_at(matrix, i, j);
        Polynomial t = product(row, parts_->s);
        // The public vector is published in transformed form, so here the errors have to be
        // transformed before they are added.
        t += transform(errors[i]);
        pack(t, 12, std::span(parts_->public_key).subspan(i * kPackedSize, kPackedSize));
    }
    std::ranges::copy(matrix, parts_->public_key.end() - 32);
    std::ranges::copy(seed.last(32), parts_->reject.begin());
    // Must come last, as it reads the finished public key, including the matrix seed at its end.
    parts_->public_parts = take_apart(parts_->public_key);
}

const MlKemPublicKey& MlKemPrivateKey::public_key() const {
    return parts_->public_key;
}

Secret<32> MlKemPrivateKey::open(const MlKemSealed& sealed) const {
    Vector u;
    for (size_t i = 0; i < kRank; ++i)
        u[i] = transform(
            expand(unpack(Bytes(sealed).subspan(i * kSizeOfU / kRank, kSizeOfU / kRank), kBitsOfU),
                   kBitsOfU));
    const Polynomial v = expand(unpack(Bytes(sealed).subspan(kSizeOfU), kBitsOfV), kBitsOfV);
    // The sealed v is about t * y plus the message, and s * u is about t * y. Their difference
    // leaves the message's 0 or 1665 with little noise, and rounding to one bit takes 833 to 2496
    // for 1.
    const Polynomial hidden = transform_back(product(parts_->s, u));
    Polynomial difference;
    for (size_t i = 0; i < kDegree; ++i)
        difference[i] = subtract(v[i], hidden[i]);
    Secret<32> message;
    pack(compress(difference, 1), 1, message);

    const Secret<64> keys = derive(message, parts_->public_parts);
    // Only what was honestly encrypted comes out the same from the recovered message.
    const MlKemSealed again = encrypt(parts_->public_parts, message, Bytes(keys).last(32));
    Secret<32> secret;
    // Calculated even if it isn't needed, so that the time doesn't tell which secret is returned.
    Keccak::shake256().add(parts_->reject).add(sealed).give(secret);
    // 255 if both are equal, otherwise 0. With 255 the two XORs cancel the old byte and leave that
    // of `keys`; with 0 the byte stays as it is.
    const auto mask = uint8_t(-uint8_t(is_equal_secret(sealed, again)));
    for (size_t i = 0; i < secret.size(); ++i)
        secret[i] ^= mask & (secret[i] ^ keys[i]);
    return secret;
}

}  // namespace torvale
