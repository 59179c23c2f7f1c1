#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "crypto/aead.h"
#include "crypto/aes.h"
#include "crypto/secret.h"

namespace torvale {

using SecretBytes = std::vector<uint8_t>;

// Seals one thing after the other with a key that belongs to a context. The nonce counts them.
class CountingAead {
  public:
    CountingAead(Aead::Kind kind, Bytes context, Bytes secret);

    void add_sealed(Bytes text, std::vector<uint8_t>& out);
    void seal(Bytes associated, std::span<uint8_t> text_and_tag);
    [[nodiscard]] bool open(Bytes associated, std::span<uint8_t> text_and_tag);
    [[nodiscard]] bool open_into(std::span<uint8_t> text, Bytes associated, Bytes text_and_tag);

    // With the last nonce there is, which counting never comes to.
    void add_sealed_last(Bytes text, std::vector<uint8_t>& out) const;
    [[nodiscard]] bool open_last(std::span<uint8_t> text_and_tag) const;

  private:
    Bytes next_nonce();

    Aead aead_;
    std::array<uint8_t, 12> nonce_{};
};

using MaskStart = std::array<uint8_t, 16>;

// Bytes that only those know who have the key.
AesCounterCipher make_mask(Bytes key, const MaskStart& start);

// Makes the heads of records look like noise, which all begin alike. The rest of a record does so
// anyway. What is not a record is taken for heads throughout.
class HeadMask {
  public:
    // The first `skipped` bytes of the stream are not masked.
    HeadMask(Bytes key, const MaskStart& start, size_t skipped = 0)
        : cipher_(make_mask(key, start)), left_(skipped) {}

    // The stream begins with 16 bytes, which tell where the mask starts.
    explicit HeadMask(SecretBytes key) : key_(std::move(key)) {}

    void mask(std::span<uint8_t> bytes) { walk(bytes, true); }
    void unmask(std::span<uint8_t> bytes) { walk(bytes, false); }

  private:
    void walk(std::span<uint8_t> bytes, bool is_plain);
    void take_start(std::span<uint8_t>& bytes);

    SecretBytes key_;  // until the start is there
    std::optional<AesCounterCipher> cipher_;
    size_t left_ = 0;  // of what is not masked
    std::array<uint8_t, 16> head_;
    size_t head_size_ = 0;
};

}  // namespace torvale
