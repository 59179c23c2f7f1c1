#pragma once

#include <algorithm>
#include <cstdint>

// Numbers that decide how much is made, kept or sent. Strangers write them, too, in subscriptions:
// none may cost more than a program can bear.
namespace torvale {

// `SectionReader` takes the nearest end for a number outside, and tells the user. 0 is always fine,
// as it stands for what is usual.
struct Limit {
    uint64_t least = 0;
    uint64_t most = UINT64_MAX;

    uint64_t nearest(uint64_t number) const {
        return number == 0 ? 0 : std::clamp(number, least, most);
    }
};

inline constexpr Limit kReceiveWindow{.most = 128 << 20};  // bytes that wait for their reader
inline constexpr Limit kFirstPackets{.most = 1024};        // sent before any is acknowledged
inline constexpr Limit kOpenStreams{.most = 16'384};       // of one connection
inline constexpr Limit kDatagramFrame{.most = 65'535};     // bytes
inline constexpr Limit kKeepAlive{.least = 500};           // milliseconds
inline constexpr Limit kPaddingBytes{.most = 16'384};      // of one request
inline constexpr Limit kPostBytes{.most = 16 << 20};       // kept until all of them are sent
inline constexpr Limit kServersAsked{.most = 16};          // all at once

}  // namespace torvale
