#include "proxy/socks5/protocol.h"

#include <algorithm>

#include "base/addr_codec.h"
#include "server/proxy_client.h"

namespace torvale {

Result<Address> parse_socks_destination(Bytes encoded) {
    const Bytes port_bytes = encoded.last(2);
    const auto port = uint16_t(port_bytes[0] << 8 | port_bytes[1]);
    if (encoded[0] == kSocksAddrCodec.domain_type)
        return parse_destination(as_text(encoded.subspan(2, encoded[1])), port);
    return SocketAddress{IpAddress::from_bytes(encoded.subspan(1, encoded.size() - 3)), port};
}

Result<> add_socks_header(Buffer& datagram, const Address& peer) {
    const auto header = datagram.prepend(kSocksPrefix + AddrCodec::encoded_length(peer));
    if (header.empty()) return fail(ErrorKind::InvalidData, "short header");
    std::ranges::fill(header.first(kSocksPrefix), 0);
    TRY(kSocksAddrCodec.encode(peer, header.subspan(kSocksPrefix)));
    return {};
}

Task<> until_closed(Stream* control) {
    for (;;) {
        const auto data = co_await control->read();
        if (!data || data->empty()) co_return;
    }
}

}  // namespace torvale
