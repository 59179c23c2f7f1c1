#include "quic/brutal.h"

#include <algorithm>
#include <chrono>

namespace torvale::quic {

int64_t Brutal::second_of(Clock::time_point now) const {
    return std::max<int64_t>(std::chrono::floor<std::chrono::seconds>(now - start_).count(), 0);
}

Brutal::Second& Brutal::at(Clock::time_point now) {
    const int64_t number = second_of(now);
    Second& second = seconds_[size_t(number) % seconds_.size()];
    if (second.number != number) second = {.number = number};
    return second;
}

void Brutal::acked(const SentPacket&, const RoundTrip& trip, Clock::time_point now) {
    round_trip_ = trip.smoothed.count() ? trip.smoothed : trip.latest;
    ++at(now).acked;
}

void Brutal::lost(const SentPacket&, Clock::time_point now) {
    ++at(now).lost;
    judge(now);
}

void Brutal::judge(Clock::time_point now) {
    constexpr uint64_t kEnough = 50;  // packets to judge by
    constexpr double kLeast = 0.8;
    const int64_t oldest = std::max<int64_t>(second_of(now) - int64_t(seconds_.size()), 0);
    uint64_t acked = 0, lost = 0;
    for (const Second& second : seconds_)
        if (second.number >= oldest) {
            acked += second.acked;
            lost += second.lost;
        }
    const uint64_t all = acked + lost;
    arriving_ = all < kEnough ? 1 : std::max(double(acked) / double(all), kLeast);
}

uint64_t Brutal::window() const {
    constexpr uint64_t kBeforeAnySample = 10'240;
    const double seconds = std::chrono::duration<double>(round_trip_).count();
    const double needed = seconds * double(rate_) * 2 / arriving_;
    const uint64_t base = round_trip_.count() == 0
                              ? kBeforeAnySample
                              : uint64_t(std::clamp(needed, double(datagram_size_), 1e18));
    return base + datagram_size_ + 1;
}

std::optional<CongestionController::Pace> Brutal::pace() const {
    const auto rate = uint64_t(std::min(double(rate_) / arriving_, 1e18));
    return Pace{rate, std::max<uint64_t>(rate / 250, 10 * datagram_size_)};
}

}  // namespace torvale::quic
