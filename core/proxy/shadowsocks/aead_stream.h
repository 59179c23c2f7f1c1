#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "crypto/aead.h"
#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale::shadowsocks {

// Seals or opens one message after the other under one key, each with the next nonce.
class AeadSequence {
  public:
    AeadSequence(Aead::Kind kind, Bytes key) : aead_(kind, key), size_(Aead::nonce_size(kind)) {}

    void seal(std::span<uint8_t> text_and_tag, Bytes associated = {});
    [[nodiscard]] bool open(std::span<uint8_t> text, std::span<const uint8_t, Aead::kTagSize> tag,
                            Bytes associated = {});
    [[nodiscard]] bool open_into(std::span<uint8_t> out, Bytes text_and_tag);

  private:
    void advance();

    Aead aead_;
    size_t size_;
    std::array<uint8_t, 24> nonce_{};
};

enum class Edition : uint8_t { First, Of2022 };

struct AeadKey {
    Aead::Kind kind;
    std::vector<uint8_t> bytes;
    Edition edition = Edition::First;

    // The key that stands for a password.
    static AeadKey of_password(Aead::Kind kind, std::string_view password);

    // What one direction of a stream is sealed with.
    AeadSequence begin(Bytes salt) const;

    size_t salt_size() const { return bytes.size(); }
};

// A key of the second edition for one purpose and salt.
void derive_2022_key(std::string_view purpose, Bytes key, Bytes salt, std::span<uint8_t> out);

// What the ends of the second edition say about a direction together with its first length.
class Opening {
  public:
    static constexpr size_t kLongest = 41;

    struct Words {
        std::vector<uint8_t> open;  // behind the salt
        std::vector<uint8_t> sealed;
    };

    virtual ~Opening() = default;

    virtual Words say(Bytes salt) = 0;
    virtual size_t heard_size() const = 0;  // of the peer's sealed words
    virtual Result<> hear(Bytes salt, Bytes words) = 0;
};

// Bytes in sealed pieces, each direction under a key of its own that begins with a random salt. The
// first piece already proves that the peer knows the password.
class AeadStream final : public LayeredStream {
  public:
    // `admits` may refuse a peer's salt, once that has proved itself. Keys of the second edition
    // need an opening, those of the first have none.
    AeadStream(std::unique_ptr<Stream> below, std::shared_ptr<const AeadKey> key,
               std::function<bool(Bytes)> admits = nullptr,
               std::unique_ptr<Opening> opening = nullptr)
        : LayeredStream(std::move(below)),
          key_(std::move(key)),
          admits_(std::move(admits)),
          opening_(std::move(opening)),
          reader_(*below_) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer data) override;
    Task<Result<>> shutdown() override { return below_->shutdown(); }

    FrameHint frame_hint() const override {
        return {.head_room = 2 + Aead::kTagSize, .tail_room = Aead::kTagSize};
    }

  private:
    size_t longest_piece() const { return key_->edition == Edition::First ? 0x3fff : 0xffff; }
    Task<Result<bool>> next_piece();  // false: the stream has ended

    const std::shared_ptr<const AeadKey> key_;
    std::function<bool(Bytes)> admits_;
    const std::unique_ptr<Opening> opening_;
    StreamReader reader_;
    std::optional<AeadSequence> incoming_;
    std::optional<AeadSequence> outgoing_;
    std::optional<size_t> next_length_;  // of the piece that comes next, once that is known
};

}  // namespace torvale::shadowsocks
