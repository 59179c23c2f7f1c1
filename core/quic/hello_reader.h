#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "quic/initial_packets.h"

namespace torvale::quic {

// Reads what a client says first from the datagrams that it begins with, which may come in any
// order.
class HelloReader {
  public:
    static constexpr size_t kLongest = 64 * 1024;

    // `may_take` is asked before more memory is; null: it may.
    explicit HelloReader(std::function<bool(size_t)> may_take = nullptr)
        : may_take_(std::move(may_take)) {}

    // The messages from the first byte on, as far as they are there; they hold until the next call.
    // Absent: this is no beginning.
    std::optional<Bytes> add(Bytes datagram);

  private:
    bool read_frames(Bytes frames);
    bool collect(uint64_t offset, Bytes data);

    std::function<bool(size_t)> may_take_;
    InitialPackets packets_;
    std::vector<uint8_t> hello_;  // with holes
    std::vector<bool> is_there_;  // of each of its bytes
    size_t complete_ = 0;         // from the first byte on
};

}  // namespace torvale::quic
