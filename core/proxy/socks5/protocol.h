#pragma once

#include <cstdint>

#include "async/task.h"
#include "base/address.h"
#include "base/error.h"
#include "net/buffer.h"
#include "net/stream.h"
#include "net/stream_reader.h"

// What both ends of SOCKS5 have in common. Addresses are written by `kSocksAddrCodec`.
namespace torvale {

inline constexpr uint8_t kSocks5Version = 5;
inline constexpr uint8_t kSocksNoLogin = 0, kSocksPassword = 2;  // ways to log in

enum class SocksCommand : uint8_t { Connect = 1, Associate = 3 };

enum class SocksReply : uint8_t {
    Granted = 0,
    Failed = 1,
    NotAllowed = 2,
    CommandNotSupported = 7,
    AddressNotSupported = 8,
};

// The destination that a client writes so.
Result<Address> parse_socks_destination(Bytes encoded);

// Before each datagram between a client and its relay stands a header: the other end's address
// behind two reserved bytes and the number of a fragment, which nobody uses.
inline constexpr size_t kSocksPrefix = 3;

Result<> add_socks_header(Buffer& datagram, const Address& peer);

// An association lives as long as the connection on which it was granted, and nothing is said
// there.
Task<> until_closed(Stream* control);

}  // namespace torvale
