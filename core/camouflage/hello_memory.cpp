#include "camouflage/hello_memory.h"

namespace torvale {

bool HelloMemory::is_new(const Random& random) {
    if (!known_.insert(random).second) return false;
    order_.push_back(random);
    if (order_.size() > kMost) {
        known_.erase(order_.front());
        order_.pop_front();
    }
    return true;
}

}  // namespace torvale
