#pragma once

#include <cstdint>
#include <string_view>

namespace torvale {

// Destinations that lead nowhere: a client asks its server for them to say what the stream will
// carry instead of one connection. Both ends must know the same ones, so they never change.
struct ReservedDestination {
    std::string_view host;
    uint16_t port;
};

// Datagrams, each with its address; the second form begins with a request.
inline constexpr ReservedDestination kDatagrams{"u1.quillmont.invalid", 0};
inline constexpr ReservedDestination kDatagramsWithRequest{"udp-2.quillmont.invalid", 0};

inline constexpr ReservedDestination kMultiplexing{"mx.quillmont.invalid", 444};

// In a multiplexed connection: the rates at which both ends send.
inline constexpr ReservedDestination kRateExchange{"_BrutalBwExchange", 0};

// Datagrams of VLESS and VMess, each with its IP address.
inline constexpr ReservedDestination kAddressedPackets{"packets.quillmont.invalid", 443};

}  // namespace torvale
