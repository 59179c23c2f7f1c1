#pragma once

#include "proxy/snell/framing.h"

namespace torvale::snell {

inline constexpr size_t kTag = Aead::kTagSize;

// Under a key that the salt chooses.
shadowsocks::AeadSequence begin(const Keys& keys, Bytes salt);

// The two directions of a connection, each with a random salt of its own.
class Sealing {
  public:
    Sealing(const Keys& keys, std::function<bool(Bytes)> admits);

    const Keys& keys() const { return keys_; }
    const Salt& salt() const { return salt_; }

    bool has_begun() const { return outgoing_.has_value(); }
    shadowsocks::AeadSequence& outgoing();

    bool has_heard() const { return incoming_.has_value(); }
    void hear(Bytes salt);
    std::optional<Framing::Frame> take_salt(Bytes bytes);  // where nothing hides it

    // Once for each sealed text, in their order.
    Result<> open(std::span<uint8_t> text_and_tag, Bytes associated = {});
    Result<> open_into(std::span<uint8_t> out, Bytes text_and_tag);

  private:
    Result<> admit();

    const Keys keys_;
    std::function<bool(Bytes)> admits_;
    Salt salt_;
    Salt heard_salt_{};
    std::optional<shadowsocks::AeadSequence> outgoing_;
    std::optional<shadowsocks::AeadSequence> incoming_;
};

std::unique_ptr<Framing> make_chunk_framing(Sealing sealing);   // versions 1 to 3
std::unique_ptr<Framing> make_padded_framing(Sealing sealing);  // 4 and 5
std::unique_ptr<Framing> make_shaped_framing(Sealing sealing);  // 6

}  // namespace torvale::snell
