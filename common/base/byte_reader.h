#pragma once

#include <cstddef>
#include <cstdint>

#include "base/big_endian.h"
#include "base/bytes.h"

namespace torvale {

// Takes apart what a peer has written. Where the data ends too early, it fails for good and gives
// zeros and empty bytes, so that a caller need only look at the end.
class ByteReader {
  public:
    explicit ByteReader(Bytes data) : left_(data) {}

    Bytes left() const { return left_; }
    bool has_failed() const { return has_failed_; }

    // Whether all of it could be taken, and was.
    bool is_done() const { return left_.empty() && !has_failed_; }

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

    uint8_t byte() { return uint8_t(big(1)); }

    // A number of so many bytes, the highest one first, and bytes that begin with their length.
    uint32_t big(size_t size) { return big_endian<uint32_t>(bytes(size)); }
    Bytes block(size_t length_size) { return bytes(big(length_size)); }

  private:
    Bytes left_;
    bool has_failed_ = false;
};

}  // namespace torvale
