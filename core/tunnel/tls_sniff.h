#pragma once

#include "base/bytes.h"
#include "tunnel/sniffed_name.h"

namespace torvale {

// The server name that a TLS client asks for, from the records that it sends first.
SniffedName sniff_tls(Bytes data);

// The same from the bare handshake message, as QUIC carries it.
SniffedName server_name_of_hello(Bytes handshake);

}  // namespace torvale
