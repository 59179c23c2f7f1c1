#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace torvale::script_worker {

// Nothing: it is no gzip data, it breaks off, or there is more in it than `most`.
std::optional<std::vector<uint8_t>> gunzip(std::vector<uint8_t> packed, uint64_t most);

}  // namespace torvale::script_worker
