#include "ssh/packet_cipher.h"

#include <algorithm>
#include <array>

#include "base/big_endian.h"
#include "crypto/aead.h"
#include "crypto/aes.h"
#include "crypto/hash.h"
#include "crypto/stream_cipher.h"
#include "ssh/chacha_poly.h"

namespace torvale::ssh {
namespace {

constexpr std::string_view kCiphers[] = {
    "aes128-gcm@openssh.com",
    "aes256-gcm@openssh.com",
    "chacha20-poly1305@openssh.com",
    "aes128-ctr",
    "aes192-ctr",
    "aes256-ctr",
};

struct Mac {
    Hash hash;
    size_t size;
    bool covers_encrypted;  // the packet as it travels, whose length stays readable
};
constexpr std::string_view kMacNames[] = {
    "hmac-sha2-256-etm@openssh.com",
    "hmac-sha2-512-etm@openssh.com",
    "hmac-sha2-256",
    "hmac-sha2-512",
    "hmac-sha1",
};
constexpr Mac kMacs[] = {
    {Hash::Sha256, 32, true},  {Hash::Sha512, 64, true}, {Hash::Sha256, 32, false},
    {Hash::Sha512, 64, false}, {Hash::Sha1, 20, false},
};

class Plain final : public PacketCipher {
  public:
    Plain() : PacketCipher(8, 0, true) {}

    void seal(uint32_t, std::span<uint8_t>) override {}
    uint32_t length(uint32_t, std::span<const uint8_t, 4> start) override {
        return big_endian<uint32_t>(start);
    }
    bool open(uint32_t, std::span<uint8_t>) override { return true; }
};

class Gcm final : public PacketCipher {
  public:
    Gcm(Bytes key, Bytes nonce)
        : PacketCipher(16, Aead::kTagSize, false),
          aead_(key.size() == 16 ? Aead::Kind::Aes128Gcm : Aead::Kind::Aes256Gcm, key) {
        std::ranges::copy(nonce, nonce_.begin());
    }

    void seal(uint32_t, std::span<uint8_t> packet) override {
        aead_.seal(nonce_, packet.first(4), packet.subspan(4));
        count();
    }
    uint32_t length(uint32_t, std::span<const uint8_t, 4> start) override {
        return big_endian<uint32_t>(start);
    }
    bool open(uint32_t, std::span<uint8_t> packet) override {
        const bool is_genuine = aead_.open(nonce_, packet.first(4), packet.subspan(4));
        count();
        return is_genuine;
    }

  private:
    void count() {
        for (size_t i = nonce_.size(); i-- > 4 && ++nonce_[i] == 0;) {
        }
    }

    const Aead aead_;
    std::array<uint8_t, 12> nonce_;
};

class ChaCha final : public PacketCipher {
  public:
    explicit ChaCha(Bytes key) : PacketCipher(8, ChaChaPoly::kTagSize, false), cipher_(key) {}

    void seal(uint32_t number, std::span<uint8_t> packet) override {
        cipher_.apply_to_length(number, packet.first<4>());
        cipher_.seal(number, packet, 4);
    }
    uint32_t length(uint32_t number, std::span<const uint8_t, 4> start) override {
        std::array<uint8_t, 4> length;
        std::ranges::copy(start, length.begin());
        cipher_.apply_to_length(number, length);
        return big_endian<uint32_t>(length);
    }
    bool open(uint32_t number, std::span<uint8_t> packet) override {
        return cipher_.open(number, packet, 4);
    }

  private:
    const ChaChaPoly cipher_;
};

class Counter final : public PacketCipher {
  public:
    Counter(Bytes key, std::span<const uint8_t, 16> start, const Mac& mac, Bytes mac_key)
        : PacketCipher(16, mac.size, !mac.covers_encrypted),
          cipher_(key, start),
          covers_encrypted_(mac.covers_encrypted),
          mac_(mac.hash, mac_key) {}

    void seal(uint32_t number, std::span<uint8_t> packet) override {
        const auto text = packet.first(packet.size() - tag());
        if (covers_encrypted_) cipher_.apply(text.subspan(4));
        const Digest digest = digest_of(number, text);
        std::ranges::copy(Bytes(digest), packet.last(tag()).begin());
        if (!covers_encrypted_) cipher_.apply(text);
    }
    uint32_t length(uint32_t, std::span<const uint8_t, 4> start) override {
        std::ranges::copy(start, length_.begin());
        if (!covers_encrypted_) cipher_.apply(length_);
        return big_endian<uint32_t>(length_);
    }
    bool open(uint32_t number, std::span<uint8_t> packet) override {
        const auto text = packet.first(packet.size() - tag());
        if (!covers_encrypted_) cipher_.apply(text.subspan(4));
        std::ranges::copy(length_, text.begin());
        const bool is_genuine = is_equal_secret(digest_of(number, text), packet.last(tag()));
        if (covers_encrypted_) cipher_.apply(text.subspan(4));
        return is_genuine;
    }

  private:
    Digest digest_of(uint32_t number, Bytes text) const {
        std::array<uint8_t, 4> start;
        write_big_endian(number, start);
        return Hmac(mac_).add(start).add(text).finish();
    }

    AesCounterCipher cipher_;
    std::array<uint8_t, 4> length_{};  // of the packet that is being opened
    const bool covers_encrypted_;
    const Hmac mac_;
};

}  // namespace

std::span<const std::string_view> PacketCipher::ciphers() {
    return kCiphers;
}

std::span<const std::string_view> PacketCipher::macs() {
    return kMacNames;
}

bool PacketCipher::needs_mac(std::string_view cipher) {
    return cipher.ends_with("-ctr");
}

std::unique_ptr<PacketCipher> PacketCipher::none() {
    return std::make_unique<Plain>();
}

std::unique_ptr<PacketCipher> PacketCipher::make(std::string_view cipher, std::string_view mac,
                                                 const Keys& keys, Letters letters) {
    if (cipher.starts_with("chacha20"))
        return std::make_unique<ChaCha>(keys(letters.cipher, ChaChaPoly::kKeySize));
    const size_t key_size = cipher.starts_with("aes128")   ? 16
                            : cipher.starts_with("aes192") ? 24
                                                           : 32;
    const auto key = keys(letters.cipher, key_size);
    if (!needs_mac(cipher)) return std::make_unique<Gcm>(key, keys(letters.start, 12));
    const Mac& chosen = kMacs[std::ranges::find(kMacNames, mac) - kMacNames];
    const auto start = keys(letters.start, 16);
    return std::make_unique<Counter>(key, std::span(start).first<16>(), chosen,
                                     keys(letters.mac, chosen.size));
}

size_t PacketCipher::padding(size_t message) const {
    constexpr size_t kLeast = 4;
    const size_t counted = (encrypts_length_ ? 5 : 1) + message;
    const size_t missing = block_ - counted % block_;
    return missing < kLeast ? missing + block_ : missing;
}

}  // namespace torvale::ssh
