#pragma once

#include <cstddef>
#include <vector>

#include "base/bytes.h"
#include "net/buffer.h"

namespace torvale::tailnet {

// Cuts a large TCP packet into ordinary ones with this much payload each, as a network card would,
// and appends them with room for a seal. What is no TCP packet is lost.
void cut_segments(Bytes packet, size_t segment_size, std::vector<Buffer>& out);

}  // namespace torvale::tailnet
