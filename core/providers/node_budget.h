#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/error.h"

namespace torvale {

// Bounds what the nodes of all providers of one profile take together beside their own settings:
// names, what the profile writes into each of them, and their places in groups. A short text can
// ask for many gigabytes of these.
class NodeBudget {
  public:
    static constexpr uint64_t kMost = 256 << 20;

    // What a provider takes from now on. Fails with `BudgetExceeded`, and then changes nothing.
    Result<> set(const std::string& provider, uint64_t bytes);

  private:
    std::map<std::string, uint64_t> taken_;
    uint64_t total_ = 0;
};

}  // namespace torvale
