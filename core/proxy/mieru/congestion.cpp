#include "proxy/mieru/congestion.h"

#include <algorithm>
#include <cmath>

namespace torvale::mieru {

namespace {

constexpr double kKept = 0.7;  // of the window after a loss
constexpr double kGrowth = 1.5;
constexpr std::chrono::duration<double> kLongest{10};
constexpr std::chrono::duration<double> kUnknown{1};  // the first answer, which a user waits for

}  // namespace

void Congestion::on_ack(Clock::time_point now) {
    constexpr double kSteepness = 0.4;
    double next = window_ + 1;
    if (loss_) {
        ++acks_;
        const double peak = last_peak_;
        const double until_peak = std::cbrt(peak * (1 - kKept) / kSteepness);
        const double time = std::chrono::duration<double>(now - *loss_).count();
        next = kSteepness * std::pow(time - until_peak, 3) + peak + acks_ / 16;
    }
    window_ = uint32_t(std::clamp<double>(next, kLeast, kMost));
}

void Congestion::on_loss(Clock::time_point now) {
    loss_ = now;
    last_peak_ = window_;
    acks_ = 0;
    window_ = std::max(uint32_t(window_ * kKept), kLeast);
}

void Congestion::on_silence() {
    *this = {};
}

void RoundTrip::add(Clock::duration sample, bool is_repeated) {
    const Seconds time = sample;
    if (time <= time.zero() || (is_repeated && usual_ && time < *usual_ / 2)) return;
    if (usual_) {
        variation_ = 0.75 * variation_ + 0.25 * Seconds(std::abs((*usual_ - time).count()));
        usual_ = 0.875 * *usual_ + 0.125 * time;
    } else {
        usual_ = time;
        variation_ = time / 2;
    }
}

Clock::duration RoundTrip::longest_usual(unsigned failures) const {
    constexpr Seconds kGrain{0.003};
    const Seconds base = usual_ ? *usual_ + std::max(4 * variation_, kGrain) : kUnknown;
    return std::chrono::duration_cast<Clock::duration>(
        std::min(base * std::pow(kGrowth, failures), kLongest));
}

Clock::duration RoundTrip::patience(unsigned times_sent) const {
    using namespace std::chrono_literals;
    constexpr Seconds kGrain = 10ms, kMore = 1ms;
    const Seconds base = usual_ ? (*usual_ + std::max(4 * variation_, kGrain) + kMore) * kGrowth
                                : kUnknown / kGrowth;
    return std::chrono::duration_cast<Clock::duration>(
        std::min(base * std::pow(kGrowth, times_sent), kLongest));
}

}  // namespace torvale::mieru
