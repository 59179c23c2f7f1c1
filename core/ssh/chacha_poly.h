#pragma once

#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "crypto/secret.h"

namespace torvale::ssh {

// ChaCha20-Poly1305 as it was before it had a standard. A key of its own hides the lengths of
// packets.
class ChaChaPoly {
  public:
    static constexpr size_t kKeySize = 64;
    static constexpr size_t kTagSize = 16;

    explicit ChaChaPoly(Bytes key);

    void apply_to_length(uint64_t number, std::span<uint8_t, 4> length) const;

    // The tag, at the end, covers all of it; the first `readable` bytes stay as they are.
    void seal(uint64_t number, std::span<uint8_t> packet, size_t readable) const;
    [[nodiscard]] bool open(uint64_t number, std::span<uint8_t> packet, size_t readable) const;

  private:
    Secret<32> key_, length_key_;
};

}  // namespace torvale::ssh
