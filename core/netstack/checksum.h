#pragma once

#include <cstddef>
#include <cstdint>

#include "base/address.h"
#include "base/bytes.h"

namespace torvale::netstack {

// The one's-complement sum that IP and what it carries protect themselves with
// (RFC 1071), over bytes that may lie in several pieces.
class Checksum {
  public:
    void add(Bytes bytes);
    void add(uint16_t number) { sum_ += __builtin_bswap16(number); }

    // What stands before a TCP, UDP or ICMPv6 message without being sent.
    void add_pseudo_header(const IpAddress& source, const IpAddress& destination, uint8_t protocol,
                           size_t length);

    // The sum itself; 0xFFFF when the bytes hold their own checksum and it is
    // right.
    uint16_t folded() const;
    uint16_t value() const { return static_cast<uint16_t>(~folded()); }

  private:
    uint64_t sum_ = 0;  // of 16-bit words as they lie in memory
    bool odd_ = false;  // half a word is there already
};

}  // namespace torvale::netstack
