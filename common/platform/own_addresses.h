#pragma once

#include <chrono>
#include <unordered_map>

#include "base/address.h"
#include "platform/owned_fd.h"

namespace torvale {

// Answers like `is_own_address`, which it asks once for each address until something changes in the
// machine's network, and each time shortly after that. For one thread at a time.
class OwnAddresses {
  public:
    bool contains(const IpAddress& ip);

  private:
    OwnedFd notices_;
    std::chrono::steady_clock::time_point changed_;  // the network, as far as is known
    std::unordered_map<IpAddress, bool> known_;
};

}  // namespace torvale
