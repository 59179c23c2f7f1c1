#pragma once

#include <memory>

#include "datagram/relay.h"
#include "proxy/shadowsocks/keys.h"
#include "proxy/shadowsocks/old_key.h"

namespace torvale::shadowsocks {

// The client's end for datagrams that travel one by one.
std::unique_ptr<DatagramCodec> make_codec(const ClientKeys& keys);
std::unique_ptr<DatagramCodec> make_codec(std::shared_ptr<const OldKey> key);

}  // namespace torvale::shadowsocks
