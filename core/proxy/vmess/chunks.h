#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "base/error.h"
#include "crypto/aead.h"
#include "crypto/aes.h"
#include "crypto/keccak.h"
#include "net/buffer.h"
#include "proxy/vmess/head.h"

// How VMess cuts each direction's payload: into chunks that are sealed one by one, with lengths
// that may be masked or sealed, and padding behind. An empty chunk is the end.
namespace torvale::vmess {

// Our chunks are no longer. Those of others may be as long as their lengths can say.
inline constexpr size_t kLongestChunk = 15'000;

// Seals one thing after the other; the nonce counts them.
class CountingSeal {
  public:
    CountingSeal(Cipher cipher, const Secret<16>& key, const Secret<16>& start);

    void seal(std::span<uint8_t> text_and_tag);
    [[nodiscard]] bool open(std::span<uint8_t> text_and_tag);
    [[nodiscard]] bool open_into(std::span<uint8_t> text, Bytes text_and_tag);

  private:
    Bytes next_nonce();

    Aead aead_;
    std::array<uint8_t, 12> nonce_;
    uint16_t count_ = 0;
};

// What stands around the chunks of one direction. Both ends draw the same numbers for each.
class ChunkLengths {
  public:
    struct Drawn {
        size_t padding = 0;
        uint16_t mask = 0;
    };

    ChunkLengths(const Body& body, const Secret<16>& start);

    size_t field_size() const { return seal_ ? 2 + Aead::kTagSize : 2; }
    Drawn draw();

    // `size` is all that comes behind the field.
    Result<> write(size_t size, uint16_t mask, std::span<uint8_t> field);
    Result<size_t> read(uint16_t mask, std::span<uint8_t> field);

  private:
    uint16_t draw_number();

    const bool pads_;
    const bool masks_;
    Keccak numbers_;
    std::optional<CountingSeal> seal_;
};

// Writes the chunks of the direction that `key` belongs to.
class ChunkWriter {
  public:
    ChunkWriter(const Body& body, const Key& key);

    Result<> add(Bytes payload, std::vector<uint8_t>& wire);

  private:
    ChunkLengths lengths_;
    std::optional<CountingSeal> seal_;
    std::optional<AesFeedbackCipher> feedback_;  // through which all of it goes
};

// Reads them.
class ChunkReader {
  public:
    ChunkReader(const Body& body, const Key& key);

    struct Chunk {
        size_t length;   // how many bytes it took
        Buffer payload;  // with room for the head of a datagram; empty: the end
    };

    // The chunk at the front of the bytes; absent while they end before it does. The next call then
    // has to begin with the same bytes.
    Result<std::optional<Chunk>> take(Bytes wire);

    // In the old way of logging in, the server's answer goes through it too. Null for other
    // ciphers.
    AesFeedbackCipher* feedback() { return feedback_ ? &*feedback_ : nullptr; }

  private:
    struct Next {
        size_t size;     // of what comes behind the length
        size_t padding;  // at the end of that
    };

    Result<Next> read_length(Bytes field);
    Result<Buffer> open(Bytes chunk);

    ChunkLengths lengths_;
    std::optional<CountingSeal> seal_;
    std::optional<AesFeedbackCipher> feedback_;
    std::optional<Next> next_;  // whose length has been read
};

}  // namespace torvale::vmess
