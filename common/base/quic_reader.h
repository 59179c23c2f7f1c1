#pragma once

#include <cstdint>

#include "base/bytes.h"

namespace torvale {

// Takes apart what QUIC writes. Where the data ends too early, it fails for good and gives zeros
// and empty bytes, so that a caller need only look at the end.
class QuicReader {
  public:
    explicit QuicReader(Bytes data) : left_(data) {}

    Bytes left() const { return left_; }
    bool has_failed() const { return has_failed_; }

    Bytes bytes(uint64_t count) {
        if (count > left_.size()) {
            has_failed_ = true;
            left_ = {};
            return {};
        }
        const Bytes taken = left_.first(count);
        left_ = left_.subspan(count);
        return taken;
    }

    uint8_t byte() {
        const Bytes one = bytes(1);
        return one.empty() ? 0 : one[0];
    }

    // A number of 1, 2, 4 or 8 bytes, as its first two bits say.
    uint64_t number() {
        const uint8_t first = byte();
        uint64_t number = first & 0x3f;
        for (const uint8_t next : bytes((size_t{1} << (first >> 6)) - 1))
            number = number << 8 | next;
        return has_failed_ ? 0 : number;
    }

  private:
    Bytes left_;
    bool has_failed_ = false;
};

}  // namespace torvale
