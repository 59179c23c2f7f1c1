#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "crypto/secret.h"

// ML-KEM-768 (FIPS 203): a key agreement that quantum computers can't undo. One side publishes a
// key, the other one answers with a sealed secret that only the first can open.
namespace torvale {

using MlKemPublicKey = std::array<uint8_t, 1184>;
using MlKemSealed = std::array<uint8_t, 1088>;

struct MlKemAnswer {
    MlKemSealed sealed;
    Secret<32> secret;
};

// Absent for bytes that are no key. The second form draws nothing: `random` makes the secret.
std::optional<MlKemAnswer> ml_kem_seal(const MlKemPublicKey& peer);
std::optional<MlKemAnswer> ml_kem_seal(const MlKemPublicKey& peer,
                                       std::span<const uint8_t, 32> random);

class MlKemPrivateKey {
  public:
    static MlKemPrivateKey generate();
    explicit MlKemPrivateKey(std::span<const uint8_t, 64> seed);  // all that need be kept
    MlKemPrivateKey(MlKemPrivateKey&&) noexcept;
    MlKemPrivateKey& operator=(MlKemPrivateKey&&) noexcept;
    ~MlKemPrivateKey();

    const MlKemPublicKey& public_key() const;

    // What was not sealed for this key gives a secret too, one that nobody else has.
    Secret<32> open(const MlKemSealed& sealed) const;

  private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}  // namespace torvale
