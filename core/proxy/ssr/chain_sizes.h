#pragma once

#include <vector>

#include "proxy/ssr/parts.h"

namespace torvale::ssr {

// The padding of a frame with so much data, drawn anew each time.
size_t plain_chain_padding(Numbers& numbers, size_t data);

// The sizes that the frames to one server like to have, so that they look like some program's.
class ChainSizes {
  public:
    explicit ChainSizes(Bytes server_key);

    size_t padding(Numbers& numbers, size_t data, size_t overhead) const;

  private:
    std::vector<size_t> first_, second_;  // the smallest one first
};

}  // namespace torvale::ssr
