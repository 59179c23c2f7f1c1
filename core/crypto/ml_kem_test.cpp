/*
 * Compares the hash functions and the key agreement with published results, and checks that a
 * malformed public key is refused. The key agreement is tested with bytes drawn from a Keccak
 * stream instead of random ones, so each run gives the same outcomes.
 */
#include "crypto/ml_kem.h"

#include <gtest/gtest.h>

#include "base/hex.h"
#include "crypto/keccak.h"

namespace torvale {
namespace {

TEST(Keccak, GivesThePublishedDigests) {
    // Takes the hash by value, since one that has given bytes can't be added to again.
    const auto digest = [](Keccak hash, std::string_view text, size_t size) {
        std::vector<uint8_t> out(size);
        hash.add(as_bytes(text)).give(out);
        return to_hex(out);
    };
    EXPECT_EQ(digest(Keccak::sha3_256(), "abc", 32),
              "3a985da74fe225b2045c172d6bd390bd855f086e3e9d525b46bfe24511431532");
    EXPECT_EQ(digest(Keccak::sha3_512(), "", 64),
              "a69f73cca23a9ac5c8b567dc185a756e97c982164fe25859e0d1dcc1475c80a6"
              "15b2123af1f5f94c11e3e9402c3ac558f500199d95b6d3e301758586281dcd26");
    EXPECT_EQ(digest(Keccak::shake128(), "", 32),
              "7f9c2ba4e88f827d616045507605853ed73b8093f6efbc88eb1a6eacfa66ef26");
    EXPECT_EQ(digest(Keccak::shake256(), "", 32),
              "46b9dd2b0ba88d13233b3feb743eeb243fcd52ea62b81b82b50c27646ed5762f");
}

// The published digest over the outcomes of a hundred random keys: each one's public part, an
// answer to it, and what it makes of a random message.
TEST(MlKem, GivesThePublishedOutcomes) {
    // Nothing is added to `random`, so it gives the fixed stream of an empty input. The order of
    // draws and additions in the loop is part of the digest: swapping two would change it.
    Keccak random = Keccak::shake128(), outcomes = Keccak::shake128();
    for (int i = 0; i < 100; ++i) {
        std::array<uint8_t, 64> seed;
        random.give(seed);
        const MlKemPrivateKey key(seed);
        outcomes.add(key.public_key());
        std::array<uint8_t, 32> message;
        random.give(message);
        const auto answer = ml_kem_seal(key.public_key(), message);
        ASSERT_TRUE(answer);
        outcomes.add(answer->sealed).add(answer->secret);
        // Compared directly as well, as a wrong digest wouldn't tell which step failed.
        EXPECT_EQ(key.open(answer->sealed), answer->secret);
        // Random bytes, not sealed for this key, so this brings the substitute secret into the
        // digest.
        MlKemSealed other;
        random.give(other);
        outcomes.add(key.open(other));
    }
    std::array<uint8_t, 32> digest;
    outcomes.give(digest);
    EXPECT_EQ(to_hex(digest), "1114b1b6699ed191734fa339376afa7e285c9e6acf6ff0177d346696ce564415");
}

TEST(MlKem, RefusesWhatIsNoKey) {
    MlKemPublicKey key = MlKemPrivateKey::generate().public_key();
    // Shows that the key is accepted as it is, so the refusal below comes from the changed number
    // alone.
    EXPECT_TRUE(ml_kem_seal(key));
    // 3329 is 0xd01: the low eight bits fill the first byte and the high four the lower half of
    // the second. Its upper half belongs to the next number and is kept.
    key[0] = 0x01;  // the prime, in 12 bits
    key[1] = uint8_t((key[1] & 0xf0) | 0x0d);
    EXPECT_FALSE(ml_kem_seal(key));
}

}  // namespace
}  // namespace torvale
