#include "datagram/over_stream.h"

#include <string>
#include <utility>
#include <vector>

#include "datagram/stream_datagrams.h"
#include "net/headed_stream.h"
#include "net/reserved_names.h"

namespace torvale {

Address datagram_stream_destination(uint8_t version) {
    const ReservedDestination& to = version == 2 ? kDatagramsWithRequest : kDatagrams;
    return DomainAddress{std::string(to.host), to.port};
}

Result<std::unique_ptr<PacketSession>> send_datagrams_over(std::unique_ptr<Stream> stream,
                                                           uint8_t version, const Address& first) {
    if (version == 2) {
        std::vector<uint8_t> request{0};  // each has an address of its own
        TRY(kSocksAddrCodec.append(first, request));
        stream = std::make_unique<HeadedStream>(Buffer::copy_of(request), std::move(stream));
    }
    return std::make_unique<StreamDatagrams>(
        std::move(stream), std::make_unique<AddressedFraming>(kStreamedDatagramCodec));
}

}  // namespace torvale
