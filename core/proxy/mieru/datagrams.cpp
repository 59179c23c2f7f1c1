#include "proxy/mieru/datagrams.h"

#include <utility>

#include "base/addr_codec.h"
#include "base/big_endian.h"
#include "proxy/mieru/broken.h"

namespace torvale::mieru {
namespace {

constexpr uint8_t kBegin = 0x00;
constexpr uint8_t kEnd = 0xff;
constexpr size_t kPrefix = 3;  // with the length of what lies between it and the end mark
constexpr size_t kHeader = 3;  // zeros before the address

}  // namespace

Result<> SessionFraming::add(const Datagram& datagram, std::vector<uint8_t>& frames) {
    const Bytes payload = datagram.data.data();
    const size_t size = kHeader + AddrCodec::encoded_length(datagram.peer) + payload.size();
    if (size > UINT16_MAX) return broken("datagram too long");
    frames.insert(frames.end(), {kBegin, uint8_t(size >> 8), uint8_t(size), 0, 0, 0});
    TRY(kSocksAddrCodec.append(datagram.peer, frames));
    frames.insert(frames.end(), payload.begin(), payload.end());
    frames.push_back(kEnd);
    return {};
}

Result<std::optional<DatagramFraming::Frame>> SessionFraming::take(Bytes bytes) {
    if (bytes.size() < kPrefix) return std::nullopt;
    if (bytes[0] != kBegin) return broken("packet prefix is not 0x00");
    const size_t size = big_endian<uint16_t>(bytes.subspan(1, 2));
    const size_t length = kPrefix + size + 1;
    if (bytes.size() < length) return std::nullopt;
    if (bytes[length - 1] != kEnd) return broken("packet suffix is not 0xff");
    const Bytes datagram = bytes.subspan(kPrefix, size);
    if (size <= kHeader || datagram[0] || datagram[1] || datagram[2])
        return broken("invalid UDP header");
    auto peer = TRY(kSocksAddrCodec.decode(datagram.subspan(kHeader)));
    if (!peer) return broken("truncated UDP header");
    return Frame{length,
                 make_datagram(datagram.subspan(kHeader + peer->length), std::move(peer->address))};
}

}  // namespace torvale::mieru
