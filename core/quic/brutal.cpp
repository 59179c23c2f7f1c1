#include "quic/brutal.h"

#include <algorithm>

namespace torvale::quic {
namespace {

constexpr uint64_t kEnough = 50;  // packets, to tell a rate from
constexpr double kLeastAckRate = 0.8;
constexpr uint64_t kFirstWindow = 10'240;

uint64_t to_count(double value) {
    if (!(value > 0)) return 0;
    return value >= 0x1p64 ? UINT64_MAX : uint64_t(value);
}

uint64_t sum(uint64_t a, uint64_t b) {
    return a > UINT64_MAX - b ? UINT64_MAX : a + b;
}

}  // namespace

int64_t Brutal::second_of(Clock::time_point now) const {
    return std::max<int64_t>(std::chrono::floor<std::chrono::seconds>(now - start_).count(), 0);
}

Brutal::Second& Brutal::current(Clock::time_point now) {
    const int64_t number = second_of(now);
    Second& second = seconds_[size_t(number) % seconds_.size()];
    if (second.number != number) second = {number, 0, 0};
    return second;
}

void Brutal::acked(const SentPacket&, const RoundTrip& trip, Clock::time_point now) {
    const Clock::duration usual = trip.smoothed.count() ? trip.smoothed : trip.latest;
    round_trip_ = style_.is_careful ? std::max(usual, trip.latest) : usual;
    ++current(now).acked;
}

void Brutal::lost(const SentPacket&, Clock::time_point now) {
    ++current(now).lost;
    weigh(now);
}

void Brutal::weigh(Clock::time_point now) {
    const int64_t oldest = second_of(now) - int64_t(seconds_.size());
    uint64_t acked = 0;
    uint64_t lost = 0;
    for (const Second& second : seconds_) {
        if (second.number < 0 || second.number < oldest) continue;
        acked += second.acked;
        lost += second.lost;
    }
    const uint64_t all = acked + lost;
    ack_rate_ = all < kEnough ? 1 : std::max(double(acked) / double(all), kLeastAckRate);
}

uint64_t Brutal::window() const {
    uint64_t base = kFirstWindow;
    if (round_trip_.count() != 0) {
        const double seconds = std::chrono::duration<double>(round_trip_).count();
        base = std::max(to_count(seconds * double(rate_) * style_.gain / ack_rate_),
                        datagram_size_ * style_.least_datagrams + style_.least_bytes);
    }
    return sum(sum(base, datagram_size_), style_.extra_bytes);
}

std::optional<CongestionController::Pace> Brutal::pace() const {
    constexpr uint64_t kBurstsASecond = 250;
    const uint64_t rate = to_count(double(rate_) / ack_rate_);
    return Pace{rate, std::max<uint64_t>(rate / kBurstsASecond, 10 * datagram_size_)};
}

}  // namespace torvale::quic
