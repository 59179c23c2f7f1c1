#pragma once

#include <span>
#include <vector>

#include "base/bytes.h"

// What a router does with the packets that it passes on.
namespace torvale::masque {

// Counts one more hop. False: the packet has come too far, or is none.
bool count_hop(std::span<uint8_t> packet);

// What it tells the sender of a packet that is longer than `mtu`, the most that goes on from there.
// Empty for what is no packet.
std::vector<uint8_t> too_long(Bytes packet, size_t mtu);

}  // namespace torvale::masque
