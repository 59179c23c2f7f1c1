#pragma once

#include <array>
#include <optional>

#include "datagram/mux_frame.h"
#include "datagram/stream_datagrams.h"

namespace torvale {

// One flow of datagrams in the frames of the mux command, at the client's end. Each frame has an
// address, and the first one tells the server which flow it is, so that one that goes on in another
// connection keeps its port there.
class MuxClientFraming final : public DatagramFraming {
  public:
    // Without a source there is nothing to know the flow by.
    MuxClientFraming(Address destination, std::optional<SocketAddress> source);

    Result<> add(const Datagram& datagram, std::vector<uint8_t>& frames) override;
    Result<std::optional<Frame>> take(Bytes bytes) override;

  private:
    const Address destination_;  // where frames without an address come from
    std::array<uint8_t, 8> flow_id_;
    bool has_flow_id_;
    bool has_begun_ = false;
};

}  // namespace torvale
