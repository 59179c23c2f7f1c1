#pragma once

#include <cstdint>
#include <vector>

namespace torvale {

// QUIC's form of a number, as short as it goes: the first two bits tell whether it takes 1, 2, 4 or
// 8 bytes. `QuicReader` reads it.
inline void add_quic_number(uint64_t number, std::vector<uint8_t>& out) {
    const int form = number < 1 << 6 ? 0 : number < 1 << 14 ? 1 : number < 1 << 30 ? 2 : 3;
    const int size = 1 << form;
    for (int i = size - 1; i >= 0; --i)
        out.push_back(uint8_t(number >> (8 * i)) | (i == size - 1 ? uint8_t(form << 6) : 0));
}

}  // namespace torvale
