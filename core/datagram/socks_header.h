#pragma once

#include "base/address.h"
#include "base/error.h"
#include "net/buffer.h"

namespace torvale {

// Before each datagram between a SOCKS5 client and its relay stands a header: the other end's
// address behind two reserved bytes and the number of a fragment, which nobody uses.
inline constexpr size_t kSocksPrefix = 3;

Result<> add_socks_header(Buffer& datagram, const Address& peer);

}  // namespace torvale
