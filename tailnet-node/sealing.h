#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/error.h"
#include "net/buffer.h"

namespace torvale::tailnet {

using Key = std::array<uint8_t, 32>;

// What a machine is known by. It keeps the private half to itself.
class Identity {
  public:
    static Identity make();
    // The one that is kept in this folder; the first time, a new one.
    static Result<Identity> load_or_make(const std::string& folder);

    const Key& key() const { return public_; }
    std::string secret() const;  // for the coordinator, and told to nobody else

  private:
    friend class Seal;

    Key private_;
    Key public_;
};

// What only this machine and one other can write or read. Packets may get lost, come twice or
// overtake each other.
class Seal {
  public:
    static constexpr size_t kSenderSize = 8;
    static constexpr size_t kNonceSize = 24;
    static constexpr size_t kHeadSize = kSenderSize + kNonceSize;
    static constexpr size_t kTagSize = 16;

    // Absent for what is no key.
    static std::optional<Seal> between(const Identity& own, const Key& other);

    void close(Buffer& packet);

    // Tells the packet's number, which is higher than that of all that were closed before it, also
    // by earlier runs of the other machine. Absent: it is not from there, and is of no more use.
    std::optional<uint64_t> open(Buffer& packet) const;

    // The beginning of the key of whoever says that a packet is from him.
    static std::optional<uint64_t> sender_of(Bytes packet);
    static uint64_t sender_name(const Key& key);

  private:
    Key to_other_;
    Key from_other_;
    uint64_t own_name_;
    std::array<uint8_t, kNonceSize> nonce_;  // of the last one; it begins with the number
};

}  // namespace torvale::tailnet
