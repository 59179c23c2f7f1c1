#pragma once

#include <string>
#include <utility>
#include <vector>

namespace torvale {

// Header fields that are still being put together.
using HeaderList = std::vector<std::pair<std::string, std::string>>;

}  // namespace torvale
