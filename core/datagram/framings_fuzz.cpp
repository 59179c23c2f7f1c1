#include <cstdlib>

#include "datagram/mux_datagrams.h"

using namespace torvale;

namespace {

// Takes frames until they end or are refused. Each takes something, and no more than there is.
void take_all(DatagramFraming& framing, Bytes bytes) {
    for (;;) {
        const auto frame = framing.take(bytes);
        if (!frame || !*frame) return;
        if ((*frame)->length == 0 || (*frame)->length > bytes.size()) std::abort();
        if ((*frame)->datagram && (*frame)->datagram->data.size() > bytes.size()) std::abort();
        bytes = bytes.subspan((*frame)->length);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const Address peer = SocketAddress{};
    AddressedFraming addressed(kStreamedDatagramCodec);
    SinglePeerFraming bare(peer);
    MuxClientFraming client(peer, {});
    for (DatagramFraming* framing :
         {static_cast<DatagramFraming*>(&addressed), static_cast<DatagramFraming*>(&bare),
          static_cast<DatagramFraming*>(&client)})
        take_all(*framing, {data, size});
    return 0;
}
