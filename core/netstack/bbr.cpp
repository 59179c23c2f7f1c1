#include <algorithm>
#include <array>
#include <utility>

#include "netstack/congestion.h"

namespace torvale::netstack {
namespace {

// Bytes for each microsecond, times 2^24.
using Speed = uint64_t;
constexpr int kSpeedBits = 24;

// In 256ths.
using Gain = uint32_t;
constexpr Gain kOne = 256;
constexpr Gain kStart = 739;  // 2 / ln 2: doubles each round trip
constexpr Gain kDrain = 88;

uint64_t bytes_in(Speed speed, Time time) {
    const auto bytes = static_cast<unsigned __int128>(speed) * time >> kSpeedBits;
    return bytes > ~uint64_t{0} ? ~uint64_t{0} : static_cast<uint64_t>(bytes);
}

// Bytes for each second, 1 % below what the way is thought to carry, so that no queue stays.
uint64_t pace_of(Speed speed, Gain gain) {
    return bytes_in(speed * gain >> 8, 990'000);
}

// The highest speed of the last 10 rounds, in three samples (after Kathleen Nichols).
class HighestSpeed {
  public:
    Speed get() const { return best_[0].speed; }

    void add(uint32_t round, Speed speed) {
        const Sample sample{round, speed};
        if (speed >= best_[0].speed || round - best_[2].round > kRounds) {
            best_.fill(sample);
            return;
        }
        if (speed >= best_[1].speed)
            best_[1] = best_[2] = sample;
        else if (speed >= best_[2].speed)
            best_[2] = sample;

        if (round - best_[0].round > kRounds) {
            best_ = {best_[1], best_[2], sample};
            if (round - best_[0].round > kRounds) best_ = {best_[1], best_[2], sample};
        } else if (best_[1].round == best_[0].round && round - best_[0].round > kRounds / 4) {
            best_[1] = best_[2] = sample;
        } else if (best_[2].round == best_[1].round && round - best_[0].round > kRounds / 2) {
            best_[2] = sample;
        }
    }

  private:
    static constexpr uint32_t kRounds = 10;

    struct Sample {
        uint32_t round = 0;
        Speed speed = 0;
    };
    std::array<Sample, 3> best_;
};

// Finds out how fast the way is and how long, and sends at that speed instead of filling queues:
// version 1 of the algorithm, as draft-cardwell-iccrg-bbr-congestion-control-00 tells it.
class Bbr final : public CongestionControl {
  public:
    Bbr(uint32_t size, uint32_t seed, Time now)
        : CongestionControl(size), random_(seed), shortest_at_(now), acks_since_(now) {
        pace_ = pace_of((uint64_t{window} << kSpeedBits) / kMillisecond, kStart);
    }

    void on_loss() override {
        save_window();
        window = std::min(window, kMostWindow);
    }
    void on_timeout(bool again) override;
    void on_ack(const AckNews& news, const RoundTrip& way) override;
    void on_idle(Time now, bool for_long) override;

    bool paces() const override { return true; }
    std::optional<Time> pause(Time now) const override;
    SendMark on_sent(uint32_t size, uint32_t segments, uint32_t in_flight, Time now) override;
    void ran_dry(uint32_t in_flight) override {
        limited_until_ = std::max<uint64_t>(delivered_ + in_flight, 1);
    }
    size_t batch(size_t most, Time shortest) const override;

  private:
    enum class Mode : uint8_t { Start, Drain, ProbeSpeed, ProbeRoundTrip };
    enum class Losses : uint8_t { None, Recovering, TimedOut };

    struct Sample {
        uint64_t delivered;
        Time interval;
        bool was_limited;
    };

    Speed speed() const { return policed_ ? policed_speed_ : highest_.get(); }
    uint32_t batch_segments() const;
    uint64_t bytes_under_way(Speed speed, Gain gain) const;
    uint64_t with_batches(uint64_t bytes) const;
    uint64_t in_flight_at_departure(uint64_t in_flight, Time now) const;

    std::optional<Sample> take_sample(const AckNews& news, const RoundTrip& way);
    void learn_speed(const Sample& sample, const AckNews& news);
    void watch_for_policer(bool has_losses, bool was_limited);
    void restart_policer_watch();
    void forget_policer();
    void learn_ack_bursts(const AckNews& news);
    void follow_cycle(const AckNews& news);
    void notice_full_speed(const Sample& sample);
    void follow_drain(const AckNews& news);
    void learn_round_trip(const AckNews& news);
    void probe_round_trip(const AckNews& news);
    void end_round_trip_probe(Time now);
    void probe_speed();
    void set_gains();
    void set_pace(const RoundTrip& way);
    void set_window(const AckNews& news);
    bool follow_losses(const AckNews& news);
    void save_window() {
        const bool is_reduced = losses_ != Losses::None || mode_ == Mode::ProbeRoundTrip;
        saved_window_ = is_reduced ? std::max(saved_window_, window) : window;
    }

    Mode mode_ = Mode::Start;
    uint32_t random_;

    uint64_t delivered_ = 0;
    Time delivered_at_ = 0;
    Time first_sent_at_ = 0;
    uint64_t limited_until_ = 0;  // delivered by then: the user had little to send; 0: it has much

    HighestSpeed highest_;
    uint32_t round_ = 0;
    uint64_t round_ends_ = 0;  // when what was sent by then is delivered
    bool begins_round_ = false;

    Gain pace_gain_ = kStart;
    Gain window_gain_ = kStart;
    uint64_t pace_ = 0;  // bytes for each second
    uint64_t next_send_ns_ = 0;
    uint32_t segments_sent_ = 0;
    bool knows_round_trip_ = false;

    size_t phase_ = 0;
    Time phase_since_ = 0;

    uint64_t full_speed_ = 0;
    uint32_t rounds_without_growth_ = 0;
    bool is_full_ = false;

    Time shortest_ = kNever;
    Time shortest_at_;
    Time probe_ends_ = 0;  // 0: it has yet to become quiet
    bool probe_had_round_ = false;
    bool restarts_ = false;

    Losses losses_ = Losses::None;
    bool conserves_ = false;  // sends what arrives, no more
    uint32_t saved_window_ = 0;

    // Bytes acknowledged beyond what the speed explains, in two spans of five rounds.
    std::array<uint64_t, 2> ack_bursts_{};
    size_t burst_span_ = 0;
    uint32_t burst_rounds_ = 0;
    Time acks_since_;
    uint64_t acked_since_ = 0;

    // A line that lets so much pass and drops the rest shows the same speed twice, with losses.
    bool watches_policer_ = false;
    bool policed_ = false;
    uint32_t policer_rounds_ = 0;
    Speed policed_speed_ = 0;
    uint64_t ever_lost_ = 0;
    uint64_t policer_delivered_ = 0;
    uint64_t policer_lost_ = 0;
    Time policer_since_ = 0;
};

uint32_t Bbr::batch_segments() const {
    const auto segments =
        static_cast<uint32_t>(std::min<uint64_t>(pace_ >> 10, 65406) / std::max(segment_size, 1u));
    return std::clamp(segments, pace_ < 150'000 ? 1u : 2u, 127u);
}

uint64_t Bbr::bytes_under_way(Speed speed, Gain gain) const {
    if (shortest_ == kNever) return first_congestion_window(segment_size);
    return bytes_in(speed * gain >> 8, shortest_) + 1;
}

uint64_t Bbr::with_batches(uint64_t bytes) const {
    const uint64_t pair = 2 * uint64_t{segment_size};
    bytes += 3 * uint64_t{batch_segments()} * segment_size;
    bytes = (bytes + pair - 1) / pair * pair;
    return mode_ == Mode::ProbeSpeed && phase_ == 0 ? bytes + pair : bytes;
}

uint64_t Bbr::in_flight_at_departure(uint64_t in_flight, Time now) const {
    if (pace_gain_ > kOne) in_flight += uint64_t{batch_segments()} * segment_size;
    const Time departure = next_send_ns_ / 1000;
    const uint64_t arrived = departure > now ? bytes_in(speed(), departure - now) : 0;
    return in_flight > arrived ? in_flight - arrived : 0;
}

SendMark Bbr::on_sent(uint32_t size, uint32_t segments, uint32_t in_flight, Time now) {
    constexpr uint32_t kUnpaced = 9;
    if (in_flight == 0) first_sent_at_ = delivered_at_ = now;
    const uint64_t now_ns = now * 1000;
    segments_sent_ = std::min(segments_sent_ + segments, 1u << 30);
    if (segments_sent_ <= kUnpaced || pace_ == 0) {
        next_send_ns_ = now_ns;
    } else {
        const uint64_t length = size * uint64_t{1'000'000'000} / pace_;
        const uint64_t begin = std::max(now_ns, next_send_ns_);
        next_send_ns_ = begin + length - std::min(length / 2, begin - next_send_ns_);
    }
    return {delivered_, delivered_at_, first_sent_at_, limited_until_ != 0};
}

std::optional<Time> Bbr::pause(Time now) const {
    if (next_send_ns_ <= (now + kMillisecond) * 1000) return {};
    return (next_send_ns_ + 999) / 1000 - kMillisecond;
}

size_t Bbr::batch(size_t most, Time shortest) const {
    uint64_t bytes = pace_ / 1024;
    if (shortest < 32 * 1024) bytes += most >> (shortest / 512);
    const size_t least = segment_size * size_t{pace_ < 150'000 ? 1u : 2u};
    return std::min<size_t>(std::max<uint64_t>(bytes, least), most);
}

void Bbr::on_idle(Time now, bool) {
    if (!limited_until_) return;
    restarts_ = true;
    acks_since_ = now;
    acked_since_ = 0;
    if (mode_ == Mode::ProbeRoundTrip && probe_ends_ && now > probe_ends_)
        end_round_trip_probe(now);
    else if (mode_ == Mode::ProbeSpeed)
        pace_ = std::max(pace_of(speed(), kOne), is_full_ ? 0 : pace_);
}

void Bbr::on_timeout(bool again) {
    if (!again) save_window();
    window = segment_size;
    losses_ = Losses::TimedOut;
    full_speed_ = 0;
    begins_round_ = true;
    watch_for_policer(true, false);
}

void Bbr::on_ack(const AckNews& news, const RoundTrip& way) {
    delivered_ += news.delivered;
    if (news.delivered > 0) delivered_at_ = news.now;
    if (delivered_ > limited_until_) limited_until_ = 0;
    ever_lost_ = news.lost;
    if (news.in_flight_before == 0) return;

    if (shortest_ == kNever && way.least() != kNever) {
        shortest_ = way.least();
        shortest_at_ = news.now;
    }
    begins_round_ = false;
    const auto sample = take_sample(news, way);
    if (sample) {
        learn_speed(*sample, news);
        if (news.delivered > 0) learn_ack_bursts(news);
    }
    follow_cycle(news);
    if (sample) notice_full_speed(*sample);
    follow_drain(news);
    learn_round_trip(news);
    if (mode_ == Mode::ProbeRoundTrip) probe_round_trip(news);
    if (sample && sample->delivered > 0) restarts_ = false;
    set_gains();
    set_pace(way);
    if (news.delivered > 0) set_window(news);
}

std::optional<Bbr::Sample> Bbr::take_sample(const AckNews& news, const RoundTrip& way) {
    if (!news.newest) return {};
    const SendMark& mark = *news.newest;
    first_sent_at_ = news.newest_sent_at;
    const Time interval =
        std::max(news.newest_sent_at - mark.first_sent_at, news.now - mark.delivered_at);
    if (interval == 0 || interval < way.least()) return {};
    if (mark.delivered >= round_ends_) {
        round_ends_ = delivered_;
        ++round_;
        begins_round_ = true;
        conserves_ = false;
    }
    return Sample{delivered_ - mark.delivered, interval, mark.had_little_to_send};
}

void Bbr::learn_speed(const Sample& sample, const AckNews& news) {
    watch_for_policer(news.lost > news.lost_before, sample.was_limited);
    const Speed measured = (sample.delivered << kSpeedBits) / sample.interval;
    if (!sample.was_limited || measured >= speed()) highest_.add(round_, measured);
}

void Bbr::watch_for_policer(bool has_losses, bool was_limited) {
    constexpr uint32_t kTrusted = 48;  // rounds, before the speed is probed again
    if (policed_) {
        if (mode_ != Mode::ProbeSpeed || !begins_round_ || ++policer_rounds_ < kTrusted) return;
        forget_policer();
        probe_speed();
        return;
    }
    if (!watches_policer_) {
        if (!has_losses) return;
        restart_policer_watch();
        watches_policer_ = true;
    }
    if (was_limited) return forget_policer();
    if (begins_round_) ++policer_rounds_;
    if (policer_rounds_ < 4) return;
    if (policer_rounds_ > 16) return forget_policer();
    const uint64_t delivered = delivered_ - policer_delivered_;
    const uint64_t lost = ever_lost_ - policer_lost_;
    const Time time = delivered_at_ > policer_since_ ? delivered_at_ - policer_since_ : 0;
    if (!has_losses || delivered == 0 || lost * 256 < delivered * 50 || time < kMillisecond) return;

    const Speed measured = (delivered << kSpeedBits) / time;
    const Speed off =
        measured > policed_speed_ ? measured - policed_speed_ : policed_speed_ - measured;
    if (policed_speed_ && (off <= policed_speed_ / 8 || pace_of(off, kOne) <= 500)) {
        policed_speed_ = (measured + policed_speed_) / 2;
        policed_ = true;
        pace_gain_ = kOne;
        policer_rounds_ = 0;
        return;
    }
    policed_speed_ = measured;
    restart_policer_watch();
}

void Bbr::restart_policer_watch() {
    policer_since_ = delivered_at_;
    policer_delivered_ = delivered_;
    policer_lost_ = ever_lost_;
    policer_rounds_ = 0;
}

void Bbr::forget_policer() {
    policed_speed_ = 0;
    policed_ = watches_policer_ = false;
    restart_policer_watch();
}

void Bbr::learn_ack_bursts(const AckNews& news) {
    const uint64_t most = uint64_t{segment_size} << 20;
    if (begins_round_ && ++burst_rounds_ >= 5) {
        burst_rounds_ = 0;
        burst_span_ ^= 1;
        ack_bursts_[burst_span_] = 0;
    }
    uint64_t expected = bytes_in(speed(), delivered_at_ - std::min(acks_since_, delivered_at_));
    if (acked_since_ <= expected || acked_since_ + news.delivered >= most) {
        acks_since_ = delivered_at_;
        acked_since_ = expected = 0;
    }
    acked_since_ = std::min(acked_since_ + news.delivered, most - 1);
    const uint64_t extra = acked_since_ > expected ? acked_since_ - expected : 0;
    ack_bursts_[burst_span_] =
        std::max(ack_bursts_[burst_span_], std::min<uint64_t>(extra, window));
}

// Sends faster for a round trip to find more room, then slower to drain what that has queued.
void Bbr::follow_cycle(const AckNews& news) {
    if (mode_ != Mode::ProbeSpeed) return;
    const bool is_long = shortest_ < delivered_at_ - std::min(phase_since_, delivered_at_);
    const uint64_t flight = in_flight_at_departure(news.in_flight_before, news.now);
    bool is_over = is_long;
    if (pace_gain_ > kOne)
        is_over = is_long && (news.lost > news.lost_before ||
                              flight >= with_batches(bytes_under_way(speed(), pace_gain_)));
    else if (pace_gain_ < kOne)
        is_over = is_long || flight <= with_batches(bytes_under_way(speed(), kOne));
    if (!is_over) return;
    phase_ = (phase_ + 1) % 8;
    phase_since_ = delivered_at_;
}

void Bbr::notice_full_speed(const Sample& sample) {
    if (is_full_ || !begins_round_ || sample.was_limited) return;
    if (speed() >= full_speed_ * 320 / 256) {
        full_speed_ = speed();
        rounds_without_growth_ = 0;
    } else {
        is_full_ = ++rounds_without_growth_ >= 3;
    }
}

void Bbr::follow_drain(const AckNews& news) {
    if (mode_ == Mode::Start && is_full_) {
        mode_ = Mode::Drain;
        threshold = static_cast<uint32_t>(
            std::min<uint64_t>(with_batches(bytes_under_way(speed(), kOne)), ~uint32_t{0}));
    }
    if (mode_ == Mode::Drain && in_flight_at_departure(news.in_flight, news.now) <=
                                    with_batches(bytes_under_way(speed(), kOne)))
        probe_speed();
}

// Begins anywhere but in the slow phase, so that not all connections do the same at once.
void Bbr::probe_speed() {
    random_ ^= random_ << 13;
    random_ ^= random_ >> 17;
    random_ ^= random_ << 5;
    mode_ = Mode::ProbeSpeed;
    phase_ = (8 - random_ % 7) % 8;
    phase_since_ = delivered_at_;
}

void Bbr::learn_round_trip(const AckNews& news) {
    const bool is_old = news.now - shortest_at_ > 10 * kSecond;
    if (news.round_trip && (*news.round_trip < shortest_ || (is_old && !news.may_be_late))) {
        shortest_ = std::max<Time>(*news.round_trip, 1);
        shortest_at_ = news.now;
    }
    if (!is_old || restarts_ || mode_ == Mode::ProbeRoundTrip) return;
    save_window();
    mode_ = Mode::ProbeRoundTrip;
    probe_ends_ = 0;
}

// Empties the way for a moment, since queues hide how short it is.
void Bbr::probe_round_trip(const AckNews& news) {
    ran_dry(news.in_flight);
    if (!probe_ends_) {
        if (news.in_flight > 4 * segment_size) return;
        probe_ends_ = news.now + 200 * kMillisecond;
        probe_had_round_ = false;
        round_ends_ = delivered_;
        return;
    }
    probe_had_round_ |= begins_round_;
    if (probe_had_round_ && news.now > probe_ends_) end_round_trip_probe(news.now);
}

void Bbr::end_round_trip_probe(Time now) {
    shortest_at_ = now;
    window = std::max(window, saved_window_);
    if (is_full_)
        probe_speed();
    else
        mode_ = Mode::Start;
}

void Bbr::set_gains() {
    static constexpr std::array<Gain, 8> kCycle{320, 192, 256, 256, 256, 256, 256, 256};
    switch (mode_) {
        case Mode::Start:
            pace_gain_ = window_gain_ = kStart;
            break;
        case Mode::Drain:
            pace_gain_ = kDrain;
            window_gain_ = kStart;
            break;
        case Mode::ProbeSpeed:
            pace_gain_ = policed_ ? kOne : kCycle[phase_];
            window_gain_ = 2 * kOne;
            break;
        case Mode::ProbeRoundTrip:
            pace_gain_ = window_gain_ = kOne;
            break;
    }
}

void Bbr::set_pace(const RoundTrip& way) {
    if (!knows_round_trip_ && way.is_known()) {
        knows_round_trip_ = true;
        pace_ = pace_of((uint64_t{window} << kSpeedBits) / way.mean(), kStart);
    }
    const uint64_t pace = pace_of(speed(), pace_gain_);
    if (is_full_ || pace > pace_) pace_ = pace;
}

void Bbr::set_window(const AckNews& news) {
    const uint64_t lost = news.lost - news.lost_before;
    if (lost > 0)
        window = static_cast<uint32_t>(
            std::max<uint64_t>(window > lost ? window - lost : 0, segment_size));
    if (!follow_losses(news)) {
        uint64_t target = bytes_under_way(speed(), window_gain_);
        if (is_full_)
            target += std::min(std::max(ack_bursts_[0], ack_bursts_[1]),
                               bytes_in(speed(), 100 * kMillisecond));
        target = with_batches(target);
        uint64_t next = window;
        if (is_full_)
            next = std::min<uint64_t>(next + news.delivered, target);
        else if (next < target || delivered_ < first_congestion_window(segment_size))
            next += news.delivered;
        window = static_cast<uint32_t>(
            std::clamp<uint64_t>(next, 4 * uint64_t{segment_size}, kMostWindow));
    }
    if (mode_ == Mode::ProbeRoundTrip) window = std::min(window, 4 * segment_size);
    window = std::min(window, kMostWindow);
}

// True: the window is set. For the first round after a loss as much leaves as arrives.
bool Bbr::follow_losses(const AckNews& news) {
    const Losses now = news.is_recovering   ? Losses::Recovering
                       : news.has_timed_out ? Losses::TimedOut
                                            : Losses::None;
    const Losses before = std::exchange(losses_, now);
    if (now == Losses::Recovering && before != Losses::Recovering) {
        conserves_ = true;
        round_ends_ = delivered_;
        window = news.in_flight + news.delivered;
        return true;
    }
    if (now == Losses::None && before != Losses::None) {
        window = std::max(window, saved_window_);
        conserves_ = false;
    }
    if (conserves_) window = std::max(window, news.in_flight + news.delivered);
    return conserves_;
}

}  // namespace

std::unique_ptr<CongestionControl> make_bbr(uint32_t segment_size, uint32_t seed, Time now) {
    return std::make_unique<Bbr>(segment_size, seed, now);
}

}  // namespace torvale::netstack
