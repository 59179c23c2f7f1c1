#include "quic/bbr.h"

#include <algorithm>
#include <utility>

namespace torvale::quic {
namespace {

constexpr double kGrowth = 1.25;
constexpr uint64_t kRemembered = 10;  // rounds
constexpr auto kShortestHolds = std::chrono::seconds(10);
constexpr auto kProbeLength = std::chrono::milliseconds(200);
constexpr std::array<double, 8> kTurns = {1.25, 0.75, 1, 1, 1, 1, 1, 1};

double seconds(Clock::duration length) {
    return std::chrono::duration<double>(length).count();
}

// The largest value of the latest rounds. Behind it stand the second and third best, each younger
// than the one before, to take over when that has become too old.
template <class Samples>
void add_to(Samples& best, uint64_t round, double value) {
    const typename Samples::value_type fresh{round, value};
    if (value >= best[0].rate || round - best[2].round > kRemembered) {
        best = {fresh, fresh, fresh};
        return;
    }
    if (value >= best[1].rate)
        best[1] = best[2] = fresh;
    else if (value >= best[2].rate)
        best[2] = fresh;
    if (round - best[0].round > kRemembered) {
        best = {best[1], best[2], fresh};
        if (round - best[0].round > kRemembered) best = {best[1], best[2], fresh};
    } else if (best[1].round == best[0].round && round - best[1].round > kRemembered / 4) {
        best[1] = best[2] = fresh;
    } else if (best[2].round == best[1].round && round - best[2].round > kRemembered / 2) {
        best[2] = fresh;
    }
}

}  // namespace

const BbrProfile& find_bbr_profile(std::string_view name) {
    return name == "conservative" ? kConservativeBbr
           : name == "aggressive" ? kAggressiveBbr
                                  : kStandardBbr;
}

void Bbr::sent(const SentPacket& packet, uint64_t in_flight) {
    if (packet.number < 0) return;
    if (in_flight <= packet.size || delivered_at_ == Clock::time_point{}) {
        first_sent_ = delivered_at_ = packet.sent;  // a fresh start after a pause
    }
    if (records_.empty()) first_record_ = packet.number;
    records_.resize(size_t(packet.number - first_record_) + 1);
    records_.back() = {delivered_, delivered_at_, first_sent_, delivered_ < idle_until_, true};
    last_sent_ = packet.number;
}

void Bbr::acked(const SentPacket& packet, const RoundTrip& trip, Clock::time_point now) {
    delivered_ += packet.size;
    newly_acked_ += packet.size;
    if (trip.latest.count() > 0) {
        is_shortest_old_ = shortest_.count() > 0 && now - shortest_at_ > kShortestHolds;
        if (shortest_.count() == 0 || trip.latest <= shortest_ || is_shortest_old_) {
            if (!is_shortest_old_ || phase_ != Phase::ProbeRoundTrip) shortest_ = trip.latest;
            shortest_at_ = now;
            if (is_shortest_old_ && phase_ != Phase::ProbeRoundTrip && is_way_known_) {
                phase_ = Phase::ProbeRoundTrip;
                probe_ends_.reset();
            }
        }
    }
    const int64_t index = packet.number - first_record_;
    if (packet.number >= 0 && index >= 0 && size_t(index) < records_.size()) {
        Record& record = records_[size_t(index)];
        measure(packet, record, now);
        record.is_awaited = false;
    }
    delivered_at_ = now;
}

void Bbr::measure(const SentPacket& packet, const Record& record, Clock::time_point now) {
    first_sent_ = packet.sent;
    if (packet.number > round_end_) {
        ends_before_[0] = std::exchange(ends_before_[1], std::exchange(round_end_, last_sent_));
        ++round_;
        is_new_round_ = true;
    }
    const auto length = std::max(packet.sent - record.first_sent, now - record.delivered_at);
    if (length.count() <= 0) return;
    const double rate = double(delivered_ - record.delivered) / seconds(length);
    was_idle_ = record.is_idle;
    if (!record.is_idle || rate > bandwidth()) add_to(samples_, round_, rate);
}

void Bbr::lost(const SentPacket&, Clock::time_point) {}

void Bbr::congested(Clock::time_point, bool persistent, Clock::time_point) {
    if (persistent) window_ = least_window();
}

void Bbr::ran_dry(uint64_t in_flight) {
    if (idleness_ == Idleness::FromNotice)
        idle_until_ = delivered_ + std::max<uint64_t>(in_flight, 1);
}

void Bbr::end_acks(uint64_t in_flight, Clock::time_point now) {
    if (idleness_ == Idleness::FromFlight &&
        in_flight < std::max(bandwidth() > 0 ? target(1) : first_window_, least_window()))
        idle_until_ = delivered_ + std::max<uint64_t>(in_flight, 1);
    // What is taken for lost may still arrive, but not rounds later.
    while (!records_.empty() &&
           (!records_.front().is_awaited || first_record_ <= ends_before_[0])) {
        records_.pop_front();
        ++first_record_;
    }
    if (is_new_round_ && !is_way_known_) judge_startup();
    measure_bursts(now);
    if (phase_ == Phase::Startup && is_way_known_) phase_ = Phase::Drain;
    if (phase_ == Phase::Drain && in_flight <= target(1)) enter_probing(now);
    if (phase_ == Phase::ProbeBandwidth) take_turn(in_flight, now);
    if (phase_ == Phase::ProbeRoundTrip) probe_round_trip(in_flight, now);
    resize();
    is_new_round_ = false;
    newly_acked_ = 0;
}

void Bbr::judge_startup() {
    if (was_idle_) return;
    if (bandwidth() >= full_rate_ * kGrowth) {
        full_rate_ = bandwidth();
        rounds_without_growth_ = 0;
    } else if (++rounds_without_growth_ >= profile_.startup_rounds) {
        is_way_known_ = true;
    }
}

void Bbr::enter_probing(Clock::time_point now) {
    phase_ = Phase::ProbeBandwidth;
    // Connections that share a way should not probe in step; never begin by draining.
    turn_ = 2 + round_ % (kTurns.size() - 2);
    turn_began_ = now;
}

void Bbr::take_turn(uint64_t in_flight, Clock::time_point now) {
    const double gain = kTurns[turn_];
    bool is_over = now - turn_began_ > shortest_;
    if (gain > 1 && in_flight < target(gain)) is_over = false;  // not tried yet
    if (gain < 1 && (in_flight <= target(1))) is_over = true;
    if (gain < 1 && profile_.drains_fully && in_flight > target(1)) is_over = false;
    if (!is_over) return;
    turn_ = (turn_ + 1) % kTurns.size();
    turn_began_ = now;
}

// For a moment almost nothing is under way, so that the queues on it are empty.
void Bbr::probe_round_trip(uint64_t in_flight, Clock::time_point now) {
    if (!probe_ends_) {
        if (in_flight <= least_window() + datagram_size_)
            probe_ends_ = now + std::max<Clock::duration>(kProbeLength, shortest_);
        return;
    }
    if (now < *probe_ends_) return;
    shortest_at_ = now;
    enter_probing(now);
}

// Acknowledgements may come in bursts, which need more under way than the way itself holds.
void Bbr::measure_bursts(Clock::time_point now) {
    const double expected = bandwidth() * seconds(now - burst_began_);
    if (double(burst_bytes_) <= expected || burst_began_ == Clock::time_point{}) {
        burst_began_ = now;
        burst_bytes_ = newly_acked_;
        return;
    }
    burst_bytes_ += newly_acked_;
    add_to(bursts_, round_, std::max(double(burst_bytes_) - expected, 0.0));
}

uint64_t Bbr::target(double gain) const {
    const double held = bandwidth() * seconds(shortest_);
    return held > 0 ? uint64_t(gain * held) : uint64_t(gain * double(first_window_));
}

void Bbr::resize() {
    uint64_t wanted = target(is_way_known_ ? profile_.window_gain : profile_.startup_window_gain);
    if (is_way_known_ || profile_.allows_for_bursts) wanted += uint64_t(bursts_[0].rate);
    if (is_way_known_)
        window_ = std::min(wanted, window_ + newly_acked_);
    else if (window_ < wanted || delivered_ < first_window_)
        window_ += newly_acked_;
    window_ = std::max(window_, least_window());
}

uint64_t Bbr::window() const {
    return phase_ == Phase::ProbeRoundTrip ? least_window() : window_;
}

std::optional<CongestionController::Pace> Bbr::pace() const {
    if (bandwidth() <= 0 || shortest_.count() <= 0) return {};
    const double gain = phase_ == Phase::Startup          ? profile_.startup_gain
                        : phase_ == Phase::Drain          ? 1 / profile_.startup_gain
                        : phase_ == Phase::ProbeBandwidth ? kTurns[turn_]
                                                          : 1;
    double rate = gain * bandwidth();
    // Startup never goes slower than the first window suggests.
    if (!is_way_known_) rate = std::max(rate, gain * double(first_window_) / seconds(shortest_));
    return Pace{uint64_t(rate), uint64_t(std::max(rate / 500, 10.0 * double(datagram_size_)))};
}

}  // namespace torvale::quic
