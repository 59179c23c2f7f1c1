#pragma once

#include <memory>
#include <utility>

#include "base/bytes.h"
#include "quic/hello_reader.h"
#include "tunnel/datagram_queue.h"
#include "tunnel/sniffed_name.h"

namespace torvale {

// Finds the server name in what a QUIC client sends first, which may take several datagrams, in any
// order.
class QuicHello {
  public:
    // What is collected takes its memory from there.
    explicit QuicHello(std::shared_ptr<DatagramSpace> space)
        : share_(std::make_unique<DatagramSpace::Share>(std::move(space))),
          reader_([share = share_.get()](size_t count) { return share->grow(count); }) {}

    // Reads on with the next datagram. Any answer but `NeedMore` is the last.
    SniffedName add(Bytes datagram);

  private:
    std::unique_ptr<DatagramSpace::Share> share_;
    quic::HelloReader reader_;
};

}  // namespace torvale
