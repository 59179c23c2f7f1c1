#include "quic/reno.h"

#include <algorithm>

namespace torvale::quic {

void Reno::acked(const SentPacket& packet, const RoundTrip&, Clock::time_point) {
    if (!is_full_ || (recovery_ && packet.sent <= *recovery_)) return;
    if (window_ < threshold_) {
        window_ += packet.size;
        return;
    }
    acked_bytes_ += packet.size;
    if (acked_bytes_ < window_) return;
    acked_bytes_ -= window_;
    window_ += datagram_size_;
}

void Reno::congested(Clock::time_point sent, bool persistent, Clock::time_point now) {
    if (persistent) {
        window_ = 2 * datagram_size_;
        recovery_.reset();
        return;
    }
    if (recovery_ && sent <= *recovery_) return;
    recovery_ = now;
    window_ = std::max<uint64_t>(window_ / 2, 2 * datagram_size_);
    threshold_ = window_;
    acked_bytes_ = 0;
}

}  // namespace torvale::quic
