#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

// How a protocol writes an address: a type byte, then the IP address, or the name led by its
// length, and the port. Protocols differ in the type bytes and in where the port stands.
struct AddrCodec {
    bool allow_domain;
    uint8_t domain_type;
    bool port_first;
    uint8_t ipv4_type;
    uint8_t ipv6_type;

    static constexpr size_t kMaxLength = 259;

    struct Decoded {
        Address address;
        size_t length;  // how many bytes it took
    };

    static size_t encoded_length(const Address& address);

    // Writes to the front of `out`, or to the end of a vector, and returns the length.
    Result<size_t> encode(const Address& address, std::span<uint8_t> out) const;
    Result<size_t> append(const Address& address, std::vector<uint8_t>& out) const;

    // How long the address at the front of the bytes is, as far as they tell: at least one more
    // than there are until they tell it all. Reading up to that never takes what follows.
    Result<size_t> peek_length(Bytes bytes) const;

    // Absent when the bytes end before the address does.
    Result<std::optional<Decoded>> decode(Bytes bytes) const;
};

// SOCKS5 and the many protocols that took over its form.
inline constexpr AddrCodec kSocksAddrCodec{true, 3, false, 1, 4};
inline constexpr AddrCodec kVmessAddrCodec{true, 2, true, 1, 3};  // VLESS too
inline constexpr AddrCodec kTuicAddrCodec{true, 0, false, 1, 2};
inline constexpr AddrCodec kStreamedDatagramCodec{true, 2, false, 0, 1};
inline constexpr AddrCodec kIpOnlyAddrCodec{false, 0, false, 1, 2};

}  // namespace torvale
