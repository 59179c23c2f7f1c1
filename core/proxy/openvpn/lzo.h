#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/bytes.h"

namespace torvale::openvpn {

// Undoes the compression LZO1X. Absent for what is none, and for more than `most` bytes.
std::optional<std::vector<uint8_t>> decompress_lzo(Bytes data, size_t most);

}  // namespace torvale::openvpn
