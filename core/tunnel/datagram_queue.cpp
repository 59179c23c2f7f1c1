#include "tunnel/datagram_queue.h"

namespace torvale {

bool DatagramSpace::Share::grow(size_t bytes) {
    if (bytes > space_->left_) return false;
    space_->left_ -= bytes;
    bytes_ += bytes;
    return true;
}

void DatagramQueue::push(Datagram datagram) {
    if (batch_.size() < kMost && share_.grow(sizeof datagram + datagram.data.capacity()))
        batch_.push_back(std::move(datagram));
}

DatagramQueue::Taken DatagramQueue::take() {
    return {std::exchange(batch_, {}), std::move(share_)};
}

}  // namespace torvale
