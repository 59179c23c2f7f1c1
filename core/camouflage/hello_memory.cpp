#include "camouflage/hello_memory.h"

#include <algorithm>

namespace torvale {

bool HelloMemory::is_new(std::span<const uint8_t, 32> bytes) {
    Random random;
    std::ranges::copy(bytes, random.begin());
    if (!known_.insert(random).second) return false;
    order_.push_back(random);
    if (order_.size() > kMost) {
        known_.erase(order_.front());
        order_.pop_front();
    }
    return true;
}

}  // namespace torvale
