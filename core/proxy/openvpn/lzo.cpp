#include "proxy/openvpn/lzo.h"

#include <algorithm>

namespace torvale::openvpn {
namespace {

// Reads instructions, each of which copies bytes: new ones from the input, or some that have come
// out before. The lowest two bits of the second kind say how many new ones follow at once.
class Decompressor {
  public:
    Decompressor(Bytes data, size_t most) : data_(data), most_(most) {}

    std::optional<std::vector<uint8_t>> run() {
        constexpr uint8_t kFirstLiterals = 17;
        size_t trailing = 0;  // new bytes that the last instruction brought, when it was a copy
        if (!data_.empty() && data_[0] > kFirstLiterals) {
            trailing = size_t(take()) - kFirstLiterals;
            copy_new(trailing);
            if (trailing >= 4) trailing = 4;
        }
        while (!has_failed_) {
            const size_t code = take();
            if (code >= 16) {
                const auto [length, distance] = read_match(code);
                if (has_failed_) break;
                if (distance == 0) return finish(length);
                copy_old(length, distance);
                trailing = last_bits_;
            } else if (trailing == 0) {
                copy_new(3 + read_length(code, 15));
                trailing = 4;
                continue;
            } else {
                const size_t high = size_t(take()) << 2 | code >> 2;
                const bool is_far = trailing == 4;  // behind a long run of new bytes
                copy_old(is_far ? 3 : 2, high + (is_far ? 2049 : 1));
                trailing = code & 3;
            }
            copy_new(trailing);
        }
        return {};
    }

  private:
    struct Match {
        size_t length;
        size_t distance;  // 0: the end
    };

    Match read_match(size_t code) {
        if (code >= 64) {
            last_bits_ = code & 3;
            const size_t distance = (size_t(take()) << 3 | (code >> 2 & 7)) + 1;
            return {(code >> 5) + 1, distance};
        }
        if (code >= 32) {
            const size_t length = 2 + read_length(code & 31, 31);
            return {length, read_distance() + 1};
        }
        const size_t length = 2 + read_length(code & 7, 7);
        const size_t distance = (code & 8) << 11 | read_distance();
        return {length, distance ? distance + 16384 : 0};
    }

    size_t read_distance() {
        const size_t low = take();
        const size_t both = low | size_t(take()) << 8;
        last_bits_ = both & 3;
        return both >> 2;
    }

    // A length that doesn't fit in the code goes on in bytes of its own; zeros count 255 each.
    size_t read_length(size_t bits, size_t all_bits) {
        if (bits) return bits;
        size_t length = all_bits;
        uint8_t byte = take();
        for (; byte == 0 && !has_failed_; byte = take())
            length += 255;
        return length + byte;
    }

    uint8_t take() {
        if (data_.empty()) {
            has_failed_ = true;
            return 0;
        }
        const uint8_t byte = data_[0];
        data_ = data_.subspan(1);
        return byte;
    }

    void copy_new(size_t count) {
        if (count > data_.size() || out_.size() + count > most_) {
            has_failed_ = true;
            return;
        }
        out_.insert(out_.end(), data_.begin(), data_.begin() + ptrdiff_t(count));
        data_ = data_.subspan(count);
    }

    void copy_old(size_t count, size_t distance) {
        if (distance > out_.size() || out_.size() + count > most_) {
            has_failed_ = true;
            return;
        }
        for (; count > 0; --count)  // they may reach into what is being copied
            out_.push_back(out_[out_.size() - distance]);
    }

    std::optional<std::vector<uint8_t>> finish(size_t length) {
        if (has_failed_ || length != 3 || !data_.empty()) return {};
        return std::move(out_);
    }

    Bytes data_;
    const size_t most_;
    std::vector<uint8_t> out_;
    size_t last_bits_ = 0;
    bool has_failed_ = false;
};

}  // namespace

std::optional<std::vector<uint8_t>> decompress_lzo(Bytes data, size_t most) {
    return Decompressor(data, most).run();
}

}  // namespace torvale::openvpn
