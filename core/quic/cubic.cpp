#include "quic/cubic.h"

#include <algorithm>
#include <cmath>

namespace torvale::quic {
namespace {

constexpr double kSteepness = 0.4;
constexpr double kReduction = 0.7;

double seconds(Clock::duration length) {
    return std::chrono::duration<double>(length).count();
}

}  // namespace

void Cubic::acked(const SentPacket& packet, const RoundTrip& trip, Clock::time_point now) {
    if (!is_full_ || (recovery_ && packet.sent <= *recovery_)) return;
    if (window_ < threshold_) {
        window_ += packet.size;
        return;
    }
    const double size = double(datagram_size_);
    const double window = double(window_) / size;
    if (!epoch_) {
        epoch_ = now;
        const double gap = std::max(widest_ - window, 0.0);
        to_widest_ = std::chrono::duration_cast<Clock::duration>(
            std::chrono::duration<double>(std::cbrt(gap / kSteepness)));
        reno_ = window;
    }
    const double acked = double(packet.size) / size;
    reno_ += acked / reno_ * (reno_ < widest_ ? 3 * (1 - kReduction) / (1 + kReduction) : 1);
    const double t = seconds(now - *epoch_ + trip.smoothed - to_widest_);
    const double curve =
        std::max(widest_, window * (to_widest_.count() == 0)) + kSteepness * t * t * t;
    const double target = std::clamp(std::max(curve, reno_), window, 1.5 * window);
    growth_ += (target - window) / window * double(packet.size);
    const auto whole = uint64_t(growth_);
    window_ += whole;
    growth_ -= double(whole);
}

void Cubic::congested(Clock::time_point sent, bool persistent, Clock::time_point now) {
    const uint64_t least = 2 * datagram_size_;
    if (persistent) {
        threshold_ = std::max(uint64_t(double(window_) * kReduction), least);
        window_ = least;
        recovery_.reset();
        epoch_.reset();
        return;
    }
    if (recovery_ && sent <= *recovery_) return;
    recovery_ = now;
    epoch_.reset();
    const double window = double(window_) / double(datagram_size_);
    // Below the last widest: someone new wants a share, so leave some more room.
    widest_ = window < widest_ ? window * (1 + kReduction) / 2 : window;
    window_ = std::max(uint64_t(double(window_) * kReduction), least);
    threshold_ = window_;
    growth_ = 0;
}

}  // namespace torvale::quic
