#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "base/big_endian.h"
#include "base/bytes.h"

namespace torvale {

// Puts together what a peer will take apart with a `ByteReader`: numbers with their highest byte
// first, and blocks that begin with their length.
class ByteWriter {
  public:
    void number(size_t size, uint32_t value) { write_big_endian(value, room(size)); }
    void bytes(Bytes data) { data_.insert(data_.end(), data.begin(), data.end()); }
    std::span<uint8_t> room(size_t size) {
        data_.resize(data_.size() + size);
        return std::span(data_).last(size);
    }

    // Holds what `write` adds.
    template <std::invocable Write>
    void block(size_t length_size, Write&& write) {
        const size_t start = data_.size() + length_size;
        number(length_size, 0);
        write();
        const size_t length = data_.size() - start;
        if (length >> (8 * length_size)) is_too_long_ = true;
        write_big_endian(length, std::span(data_).subspan(start - length_size, length_size));
    }
    void block(size_t length_size, Bytes data) {
        block(length_size, [&] { bytes(data); });
    }

    size_t size() const { return data_.size(); }
    bool is_too_long() const { return is_too_long_; }  // for the length of some block
    std::vector<uint8_t> take() { return std::move(data_); }

  private:
    std::vector<uint8_t> data_;
    bool is_too_long_ = false;
};

}  // namespace torvale
