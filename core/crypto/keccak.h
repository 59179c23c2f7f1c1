#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/bytes.h"

namespace torvale {

// The hash functions of FIPS 202: takes data in, then gives as many bytes as one asks for, in
// pieces of any length.
class Keccak {
  public:
    static Keccak sha3_256() { return Keccak(136, 6); }
    static Keccak sha3_512() { return Keccak(72, 6); }
    static Keccak shake128() { return Keccak(168, 0x1f); }
    static Keccak shake256() { return Keccak(136, 0x1f); }
    ~Keccak();

    Keccak& add(Bytes data);
    void give(std::span<uint8_t> out);  // nothing can be added afterwards

  private:
    Keccak(uint8_t rate, uint8_t suffix) : rate_(rate), suffix_(suffix) {}
    void mix(uint8_t byte);
    void permute();

    std::array<uint64_t, 25> state_{};
    const uint8_t rate_;    // bytes between two permutations
    const uint8_t suffix_;  // tells the functions apart
    uint8_t at_ = 0;
    bool gives_ = false;
};

}  // namespace torvale
