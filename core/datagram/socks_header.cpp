#include "datagram/socks_header.h"

#include <algorithm>

#include "base/addr_codec.h"

namespace torvale {

Result<> add_socks_header(Buffer& datagram, const Address& peer) {
    const auto header = datagram.prepend(kSocksPrefix + AddrCodec::encoded_length(peer));
    if (header.empty()) return fail(ErrorKind::InvalidData, "short header");
    std::ranges::fill(header.first(kSocksPrefix), 0);
    TRY(kSocksAddrCodec.encode(peer, header.subspan(kSocksPrefix)));
    return {};
}

}  // namespace torvale
