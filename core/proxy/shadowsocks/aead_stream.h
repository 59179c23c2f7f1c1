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

    void seal(std::span<uint8_t> text_and_tag);
    [[nodiscard]] bool open(std::span<uint8_t> text, std::span<const uint8_t, Aead::kTagSize> tag);

  private:
    void advance();

    Aead aead_;
    size_t size_;
    std::array<uint8_t, 24> nonce_{};
};

// The key that stands for a password.
struct AeadKey {
    Aead::Kind kind;
    std::vector<uint8_t> bytes;

    static AeadKey of_password(Aead::Kind kind, std::string_view password);

    // What one direction of a stream is sealed with.
    AeadSequence begin(Bytes salt) const;
};

// Bytes in sealed pieces, each direction under a key of its own that begins with a random salt. The
// first piece already proves that the peer knows the password.
class AeadStream final : public LayeredStream {
  public:
    // `admits` may refuse a peer's salt, once that has proved itself.
    AeadStream(std::unique_ptr<Stream> below, std::shared_ptr<const AeadKey> key,
               std::function<bool(Bytes)> admits = nullptr)
        : LayeredStream(std::move(below)),
          key_(std::move(key)),
          admits_(std::move(admits)),
          reader_(*below_) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override { return below_->shutdown(); }

  private:
    Task<Result<bool>> next_piece();  // false: the stream has ended

    const std::shared_ptr<const AeadKey> key_;
    std::function<bool(Bytes)> admits_;
    StreamReader reader_;
    std::optional<AeadSequence> incoming_;
    std::optional<AeadSequence> outgoing_;
    size_t left_ = 0;  // the length of the piece that comes next, once that is known
};

}  // namespace torvale::shadowsocks
