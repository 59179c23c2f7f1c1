#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "base/bytes.h"

namespace torvale::ssh {

// Encrypts and authenticates the packets of one direction, in order. A packet is the length of all
// that follows, the length of the padding, the message and the padding; behind it stands the tag.
class PacketCipher {
  public:
    // Gives the key of this letter, as long as wanted.
    using Keys = std::function<std::vector<uint8_t>(char letter, size_t size)>;
    struct Letters {
        char start, cipher, mac;
    };
    static constexpr Letters kFromClient{'A', 'C', 'E'};
    static constexpr Letters kFromServer{'B', 'D', 'F'};

    // In the order of preference.
    static std::span<const std::string_view> ciphers();
    static std::span<const std::string_view> macs();
    static bool needs_mac(std::string_view cipher);

    // Of those names; `mac` doesn't matter to some ciphers.
    static std::unique_ptr<PacketCipher> make(std::string_view cipher, std::string_view mac,
                                              const Keys& keys, Letters letters);
    static std::unique_ptr<PacketCipher> none();  // before there are keys

    virtual ~PacketCipher() = default;

    size_t tag() const { return tag_; }

    // Of a packet with such a message, so that whole blocks are encrypted.
    size_t padding(size_t message) const;

    // `number` counts the packets. `packet` has room for the tag in its end.
    virtual void seal(uint32_t number, std::span<uint8_t> packet) = 0;

    // The length of the next packet, from its first bytes. Once for each, before `open`, which is
    // false for anything but what the other end has sealed.
    virtual uint32_t length(uint32_t number, std::span<const uint8_t, 4> start) = 0;
    virtual bool open(uint32_t number, std::span<uint8_t> packet) = 0;

  protected:
    PacketCipher(size_t block, size_t tag, bool encrypts_length)
        : block_(block), tag_(tag), encrypts_length_(encrypts_length) {}

  private:
    const size_t block_;
    const size_t tag_;
    const bool encrypts_length_;  // together with the rest
};

}  // namespace torvale::ssh
