/*
 * Sums 16-bit words as they lie in memory, in a wide total that is folded and put into number
 * order when read. A flag carries odd lengths over from one piece to the next.
 */
#include "netstack/checksum.h"

#include <cstring>

namespace torvale::netstack {
namespace {

uint16_t fold(uint64_t sum) {
    sum = (sum & 0xFFFFFFFF) + (sum >> 32);
    sum = (sum & 0xFFFFFFFF) + (sum >> 32);
    sum = (sum & 0xFFFF) + (sum >> 16);
    sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<uint16_t>(sum);
}

}  // namespace

void Checksum::add(Bytes bytes) {
    uint64_t sum = 0;
    const uint8_t* at = bytes.data();
    size_t left = bytes.size();
    for (; left >= 4; at += 4, left -= 4) {  // the compiler makes vectors of it
        uint32_t word;
        std::memcpy(&word, at, 4);
        sum += word;
    }
    uint8_t rest[4] = {};
    for (size_t i = 0; i < left; ++i)
        rest[i] = at[i];
    uint32_t last;
    std::memcpy(&last, rest, 4);
    sum += last;
    const uint16_t folded = fold(sum);
    // After an odd count each byte belongs in the other half of its word: 0x12 and then 0x34 add
    // 0x0012 and 0x3400, which reads as 0x1234.
    sum_ += odd_ ? __builtin_bswap16(folded) : folded;
    odd_ ^= bytes.size() & 1;
}

void Checksum::add_pseudo_header(const IpAddress& source, const IpAddress& destination,
                                 uint8_t protocol, size_t length) {
    // Plain numbers ignore the odd flag, so this must come at an even byte count.
    add(source.octets());
    add(destination.octets());
    add(uint16_t{protocol});
    add(static_cast<uint16_t>(length));
    add(static_cast<uint16_t>(length >> 16));
}

uint16_t Checksum::folded() const {
    return __builtin_bswap16(fold(sum_));
}

}  // namespace torvale::netstack
