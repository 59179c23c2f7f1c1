#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/bytes.h"
#include "tunnel/datagram_queue.h"
#include "tunnel/quic_initial.h"
#include "tunnel/sniffed_name.h"

namespace torvale {

// Finds the server name in what a QUIC client sends first, which may take several datagrams, in any
// order.
class QuicHello {
  public:
    // What is collected takes its memory from there.
    explicit QuicHello(std::shared_ptr<DatagramSpace> space) : share_(std::move(space)) {}

    // Reads on with the next datagram. Any answer but `NeedMore` is the last.
    SniffedName add(Bytes datagram);

  private:
    bool read_frames(Bytes frames);
    bool collect(uint64_t offset, Bytes data);

    QuicInitialPackets packets_;
    DatagramSpace::Share share_;
    std::vector<uint8_t> hello_;  // with holes
    std::vector<bool> is_there_;  // of each of its bytes
    size_t complete_ = 0;         // from the first byte on
};

}  // namespace torvale
