#pragma once

#include <cstdint>

#include "base/byte_reader.h"

namespace torvale {

// Takes apart what QUIC writes.
class QuicReader : public ByteReader {
  public:
    using ByteReader::ByteReader;

    // A number of 1, 2, 4 or 8 bytes, as its first two bits say.
    uint64_t number() {
        const uint8_t first = byte();
        uint64_t number = first & 0x3f;
        for (const uint8_t next : bytes((size_t{1} << (first >> 6)) - 1))
            number = number << 8 | next;
        return has_failed() ? 0 : number;
    }
};

}  // namespace torvale
