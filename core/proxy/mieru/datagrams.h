#pragma once

#include "datagram/stream_datagrams.h"

namespace torvale::mieru {

// Datagrams in a session, each with the address that it goes to or comes from.
class SessionFraming final : public DatagramFraming {
  public:
    Result<> add(const Datagram& datagram, std::vector<uint8_t>& frames) override;
    Result<std::optional<Frame>> take(Bytes bytes) override;
};

}  // namespace torvale::mieru
