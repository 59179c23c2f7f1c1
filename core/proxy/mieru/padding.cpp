#include "proxy/mieru/padding.h"

#include <algorithm>
#include <cmath>

#include "base/random.h"
#include "crypto/hash.h"

namespace torvale::mieru {
namespace {

// The segment itself has as many ones as zeros; with this padding two thirds of all are ones.
std::vector<uint8_t> make_ones(size_t most, size_t segment, RandomStock& random) {
    constexpr double kZeros = 0.325;
    const auto bits = size_t(std::max(0.0, 4 * double(segment) / kZeros - 8 * double(segment)));
    const size_t least = (bits + 7) / 8;
    const size_t length = most > least ? least + random.skewed_up_to(most - least) : most;
    std::vector<uint8_t> padding(length, 0xff);
    const double all = 8 * double(segment + length);
    const auto zeros =
        size_t(std::clamp(all * kZeros - 4 * double(segment), 0.0, 8 * double(length)));
    for (size_t i = 0; i < zeros; ++i) {
        const uint64_t bit = random.up_to(8 * length - 1);
        padding[bit / 8] &= uint8_t(~(1 << bit % 8));
    }
    return padding;
}

std::vector<uint8_t> make_text_run(size_t most, RandomStock& random) {
    constexpr size_t kShortestRun = 24, kLongestRun = 40;
    const size_t run = std::min(most, kShortestRun + random.up_to(kLongestRun - kShortestRun));
    const size_t others = random.skewed_up_to(most - run);
    std::vector<uint8_t> padding(run + others);
    random.fill(padding);
    const size_t start = others > 0 ? random.up_to(others - 1) : 0;
    for (uint8_t& byte : std::span(padding).subspan(start, run))
        byte = uint8_t(' ' + random.up_to(94));
    return padding;
}

}  // namespace

void RandomStock::fill(std::span<uint8_t> out) {
    while (!out.empty()) {
        if (used_ == bytes_.size()) {
            fill_random(bytes_);
            used_ = 0;
        }
        const size_t count = std::min(out.size(), bytes_.size() - used_);
        std::copy_n(&bytes_[used_], count, out.begin());
        used_ += count;
        out = out.subspan(count);
    }
}

uint64_t RandomStock::number() {
    std::array<uint8_t, sizeof(uint64_t)> bytes;
    fill(bytes);
    return std::bit_cast<uint64_t>(bytes);
}

uint64_t RandomStock::skewed_up_to(uint64_t most) {
    const double part = std::ldexp(double(number() >> 11), -53);
    return uint64_t(double(up_to(most)) * part * std::sqrt(part));
}

SessionPadding::SessionPadding(std::string_view user)
    : is_of_ones_(hash_of(Hash::Sha256, as_bytes(user)).bytes[0] & 1) {}

std::vector<uint8_t> SessionPadding::make(size_t most, size_t segment, RandomStock& random) const {
    return is_of_ones_ ? make_ones(most, segment, random) : make_text_run(most, random);
}

}  // namespace torvale::mieru
