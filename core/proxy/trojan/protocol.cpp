#include "proxy/trojan/protocol.h"

#include <algorithm>
#include <utility>

#include "base/addr_codec.h"
#include "base/big_endian.h"
#include "base/hex.h"
#include "crypto/hash.h"

namespace torvale {

TrojanKey trojan_key(std::string_view password) {
    TrojanKey key;
    std::ranges::copy(to_hex(hash_of(Hash::Sha224, as_bytes(password))), key.begin());
    return key;
}

Result<> TrojanFraming::add(const Datagram& datagram, std::vector<uint8_t>& frames) {
    const Bytes data = datagram.data.data();
    if (data.size() > kLongest) return fail(ErrorKind::InvalidInput, "datagram too long");
    TRY(kSocksAddrCodec.append(datagram.peer, frames));
    frames.push_back(uint8_t(data.size() >> 8));
    frames.push_back(uint8_t(data.size()));
    frames.insert(frames.end(), kTrojanLineEnd.begin(), kTrojanLineEnd.end());
    frames.insert(frames.end(), data.begin(), data.end());
    return {};
}

Result<std::optional<DatagramFraming::Frame>> TrojanFraming::take(Bytes bytes) {
    auto peer = TRY(kSocksAddrCodec.decode(bytes));
    if (!peer) return std::nullopt;
    const Bytes rest = bytes.subspan(peer->length);
    if (rest.size() < 4) return std::nullopt;
    if (as_text(rest.subspan(2, 2)) != kTrojanLineEnd)
        return fail(ErrorKind::InvalidData, "bad trojan packet");
    const size_t size = big_endian<uint16_t>(rest.first(2));
    if (size > kLongest) return fail(ErrorKind::InvalidData, "packet invalid");
    if (rest.size() < 4 + size) return std::nullopt;
    return Frame{peer->length + 4 + size,
                 make_datagram(rest.subspan(4, size), std::move(peer->address))};
}

}  // namespace torvale
