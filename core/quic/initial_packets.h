#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/bytes.h"

namespace torvale::quic {

// Opens the packets that a QUIC client begins with. Their keys come from values that everybody can
// see, so any one on the way can read them.
class InitialPackets {
  public:
    InitialPackets();
    ~InitialPackets();

    // The frames of each packet that can be opened; others are passed over. Absent when the
    // datagram can't come from a client of a known version.
    std::optional<std::vector<std::vector<uint8_t>>> open(Bytes datagram);

  private:
    struct Version;
    struct Keys;

    using Frames = std::vector<uint8_t>;

    static const Version* find_version(Bytes number);
    Keys make_keys(Bytes connection_id) const;
    std::optional<Frames> open_packet(Bytes packet, size_t number_at, Bytes connection_id);
    std::optional<Frames> open_with(Keys& keys, Bytes packet, size_t number_at) const;

    const Version* version_ = nullptr;  // that of the first packet

    // Those for the first connection id, and for one that the server has given since.
    std::vector<Keys> keys_;
};

}  // namespace torvale::quic
