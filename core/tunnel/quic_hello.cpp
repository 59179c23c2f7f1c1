#include "tunnel/quic_hello.h"

#include "tunnel/tls_sniff.h"

namespace torvale {

SniffedName QuicHello::add(Bytes datagram) {
    const auto hello = reader_.add(datagram);
    if (!hello) return NoName{};
    SniffedName name = server_name_of_hello(*hello);
    const auto* more = std::get_if<NeedMore>(&name);
    if (more && more->bytes > quic::HelloReader::kLongest) return NoName{};
    return name;
}

}  // namespace torvale
