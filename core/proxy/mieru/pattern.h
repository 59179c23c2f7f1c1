#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace torvale::mieru {

// How a node or a listener shapes what it sends, so that its traffic looks like nobody else's. Each
// value is settled: what the text leaves open was drawn from its seed.
struct TrafficPattern {
    enum class NonceKind : uint8_t { Plain, Printable, Alphanumeric, Fixed };

    // A missing seed is drawn anew each time.
    static Result<TrafficPattern> read(std::string_view text);

    bool operator==(const TrafficPattern&) const = default;

    NonceKind nonces = NonceKind::Plain;
    size_t least_shaped = 0;  // bytes at the front of a nonce
    size_t most_shaped = 0;
    bool shapes_all_datagrams = false;  // else the first one of each link
    std::vector<std::vector<uint8_t>> fixed_nonces;

    bool cuts_writes = false;
    std::chrono::milliseconds longest_pause{0};  // between the pieces

    uint8_t most_before = 0;  // bytes of padding around a payload
    uint8_t most_behind = 0;

    uint8_t low_entropy_mode = 0;  // 0: payloads stay as they are
    uint8_t mask_rotation = 0;
};

}  // namespace torvale::mieru
