/*
 * Sets how many bytes may be under way by Reno or Cubic, and picks an algorithm by name.
 * Acknowledged bytes first raise the window up to the threshold, and the rest goes to the
 * algorithm's own growth. A loss lowers the threshold alone, while a timeout also drops the window
 * to one segment.
 */
#include "netstack/congestion.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"

namespace torvale::netstack {
namespace {

// What Reno and Cubic have in common: slow start, and a smaller window after
// each loss.
class WindowControl : public CongestionControl {
  public:
    using CongestionControl::CongestionControl;

    void on_loss() override { threshold = std::max(reduced(), 2 * segment_size); }

    void on_timeout(bool again) override {
        // On a repeat the window has already been cut, and reducing from it would pull the
        // threshold down towards two segments.
        if (!again) on_loss();
        window = segment_size;
    }

    void on_ack(const AckNews& news, const RoundTrip& way) override {
        if (news.delivered == 0 || news.is_recovering || !news.was_limited) return;
        uint32_t rest = news.delivered;
        if (window < threshold) {
            // With a window of 10000, a threshold of 12000 and 3000 bytes delivered, 2000 are used
            // here and 1000 go on to grow().
            const uint32_t growth = std::min(rest, threshold - window);
            window += growth;
            rest -= growth;
        }
        if (rest > 0) grow(rest, way, news.now);
        window = std::min(window, kMostWindow);
    }

  protected:
    virtual uint32_t reduced() = 0;
    virtual void grow(uint32_t acknowledged, const RoundTrip& way, Time now) = 0;
};

// One segment more for each window that has arrived.
class Reno final : public WindowControl {
  public:
    using WindowControl::WindowControl;

  private:
    uint32_t reduced() override {
        arrived_ = 0;
        return window / 2;
    }

    void grow(uint32_t acknowledged, const RoundTrip&, Time) override {
        arrived_ += acknowledged;
        const uint32_t step = std::max(segment_size, window);
        // At a window of 10000 and segments of 1000, 10000 acknowledged bytes add 1000; a smaller
        // count waits in `arrived_`.
        window += arrived_ / step * segment_size;
        arrived_ %= step;
    }

    uint32_t arrived_ = 0;
};

// The window follows a cubic curve of the time since the last loss (RFC 8312),
// flat where that loss came.
class Cubic final : public WindowControl {
  public:
    using WindowControl::WindowControl;

    void on_idle(Time, bool for_long) override {
        // If the epoch stayed, the idle time would count as time on the curve and push the target
        // up.
        if (for_long) epoch_.reset();
    }

  private:
    static constexpr double kScale = 0.4;
    static constexpr double kKept = 0.7;  // of the window after a loss

    uint32_t reduced() override {
        const double segments = double(window) / segment_size;
        // A loss below the last peak remembers a lower one still: after a peak of 100 segments, a
        // loss at 80 gives 68.
        last_most_ = segments < last_most_ ? segments * (1 + kKept) / 2 : segments;
        epoch_.reset();
        fraction_ = 0;
        return static_cast<uint32_t>(window * kKept);
    }

    void grow(uint32_t acknowledged, const RoundTrip& way, Time now) override {
        const double segments = double(window) / segment_size;
        if (!epoch_) {
            epoch_ = now;
            as_reno_ = segments;
            origin_ = std::max(segments, last_most_);
            // From 70 segments with the origin at 100 this is the cube root of 75, about 4.2
            // seconds, so the curve starts at 70 and flattens at 100.
            rise_ = std::cbrt((origin_ - segments) / kScale);
        }
        as_reno_ += double(acknowledged) / segment_size * 3 * (1 - kKept) / (1 + kKept) / segments;
        const Time ahead = now - *epoch_ + way.mean_or(100 * kMillisecond);
        const double t = double(ahead) / kSecond - rise_;
        const double cubic = kScale * t * t * t + origin_;
        const double target =
            as_reno_ > cubic ? as_reno_ : std::clamp(cubic, segments, 1.5 * segments);
        // Spreads the gap to the target over one window of acknowledgements: from 100 segments to
        // 110, each acknowledged byte adds a tenth of a byte, and the part below a whole byte is
        // carried over.
        fraction_ += std::max(target - segments, 0.0) / segments * acknowledged;
        const double whole = std::floor(fraction_);
        fraction_ -= whole;
        window += static_cast<uint32_t>(std::clamp(whole, 0.0, double(kMostWindow)));
    }

    std::optional<Time> epoch_;
    double last_most_ = 0;  // segments, as all of these
    double origin_ = 0;
    double as_reno_ = 0;
    double rise_ = 0;  // seconds until the window is back at the origin
    double fraction_ = 0;
};

}  // namespace

std::optional<Congestion> find_congestion(std::string_view name) {
    name = trim(name);
    if (name.empty() || equal_ignoring_case(name, "cubic")) return Congestion::Cubic;
    if (equal_ignoring_case(name, "reno")) return Congestion::Reno;
    if (equal_ignoring_case(name, "bbr")) return Congestion::Bbr;
    return {};
}

Congestion congestion_of(std::string_view name) {
    return find_congestion(name).value_or(Congestion::Cubic);
}

uint32_t first_congestion_window(uint32_t segment_size) {
    // Segments of 1000 give 10000, 1460 give 14600 and 9000 give 18000.
    return std::min(10 * segment_size, std::max(2 * segment_size, 14600u));
}

CongestionControl::CongestionControl(uint32_t size)
    : window(first_congestion_window(size)), segment_size(size) {}

void CongestionControl::set_segment_size(uint32_t size) {
    // A window that has moved from its first value is kept. The test needs the old segment size,
    // so it comes before the assignment.
    if (window == first_congestion_window(segment_size)) window = first_congestion_window(size);
    segment_size = size;
}

std::unique_ptr<CongestionControl> CongestionControl::make(Congestion kind, uint32_t segment_size,
                                                           uint32_t seed, Time now) {
    if (kind == Congestion::Bbr) return make_bbr(segment_size, seed, now);
    if (kind == Congestion::Reno) return std::make_unique<Reno>(segment_size);
    return std::make_unique<Cubic>(segment_size);
}

}  // namespace torvale::netstack
