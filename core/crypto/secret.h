#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/bytes.h"

namespace torvale {

// Overwrites what must not stay in memory, in a way that the compiler can't leave out.
void wipe(std::span<uint8_t> bytes);

// Takes as long for any two values of the same length, so that nobody learns from the time how
// much of a guess was right.
bool is_equal_secret(Bytes a, Bytes b);

// Bytes of fixed number that are wiped when they go away.
template <size_t kSize>
struct Secret : std::array<uint8_t, kSize> {
    Secret() : std::array<uint8_t, kSize>{} {}
    Secret(const Secret&) = default;
    Secret& operator=(const Secret&) = default;
    ~Secret() { wipe(*this); }
};

}  // namespace torvale
