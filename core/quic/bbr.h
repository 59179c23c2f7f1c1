#pragma once

#include <array>
#include <deque>
#include <string_view>

#include "quic/congestion.h"

namespace torvale::quic {

// How eagerly BBR takes its share.
struct BbrProfile {
    unsigned startup_rounds;  // without a quarter more bandwidth, after which startup ends
    float startup_gain;       // of the pace; draining goes at its reciprocal
    float startup_window_gain;
    float window_gain;       // once the way is known
    bool drains_fully;       // after each probe for more
    bool allows_for_bursts;  // of acknowledgements, already during startup
};
inline constexpr BbrProfile kStandardBbr{3, 2.885f, 2.0f, 2.0f, false, false};
inline constexpr BbrProfile kConservativeBbr{2, 2.25f, 1.75f, 1.75f, true, true};
inline constexpr BbrProfile kAggressiveBbr{4, 3.0f, 2.25f, 2.5f, false, true};

const BbrProfile& find_bbr_profile(std::string_view name);  // the standard one for unknown names

// BBR: measures how much the way carries and how short it can be, and keeps just that much under
// way. Losses alone don't slow it down.
class Bbr final : public CongestionController {
  public:
    // Where phases with little to send come from, which say nothing about the way.
    enum class Idleness : uint8_t { FromNotice, FromFlight };

    Bbr(const BbrProfile& profile, uint64_t first_window, size_t datagram_size,
        Idleness idleness = Idleness::FromNotice)
        : profile_(profile),
          first_window_(first_window),
          idleness_(idleness),
          datagram_size_(datagram_size),
          window_(first_window) {}

    void sent(const SentPacket& packet, uint64_t in_flight) override;
    void acked(const SentPacket& packet, const RoundTrip& trip, Clock::time_point now) override;
    void lost(const SentPacket& packet, Clock::time_point now) override;
    void end_acks(uint64_t in_flight, Clock::time_point now) override;
    void congested(Clock::time_point sent, bool persistent, Clock::time_point now) override;
    void ran_dry(uint64_t in_flight) override;
    void set_datagram_size(size_t size) override { datagram_size_ = size; }
    uint64_t window() const override;
    std::optional<Pace> pace() const override;

  private:
    enum class Phase : uint8_t { Startup, Drain, ProbeBandwidth, ProbeRoundTrip };

    // What had been delivered when a packet left.
    struct Record {
        uint64_t delivered = 0;
        Clock::time_point delivered_at{};
        Clock::time_point first_sent{};
        bool is_idle = false;
        bool is_awaited = false;
    };
    struct Sample {
        uint64_t round = 0;
        double rate = 0;
    };

    void measure(const SentPacket& packet, const Record& record, Clock::time_point now);
    double bandwidth() const { return samples_[0].rate; }  // bytes a second
    uint64_t target(double gain) const;                    // what the way holds, times that
    uint64_t least_window() const { return 4 * datagram_size_; }
    void judge_startup();
    void take_turn(uint64_t in_flight, Clock::time_point now);
    void measure_bursts(Clock::time_point now);
    void probe_round_trip(uint64_t in_flight, Clock::time_point now);
    void enter_probing(Clock::time_point now);
    void resize();

    const BbrProfile profile_;
    const uint64_t first_window_;
    const Idleness idleness_;
    size_t datagram_size_;
    uint64_t window_;
    Phase phase_ = Phase::Startup;

    std::deque<Record> records_;  // of the packets from `first_record_` on
    int64_t first_record_ = 0;
    uint64_t delivered_ = 0;
    Clock::time_point delivered_at_{};
    Clock::time_point first_sent_{};
    uint64_t idle_until_ = 0;  // delivered bytes

    uint64_t round_ = 0;
    int64_t round_end_ = -1;             // the packet whose acknowledgement ends it
    int64_t ends_before_[2] = {-1, -1};  // the oldest first
    int64_t last_sent_ = -1;
    bool is_new_round_ = false;
    bool was_idle_ = false;            // the latest sample
    std::array<Sample, 3> samples_{};  // the best of the latest rounds, then better ones since

    double full_rate_ = 0;
    unsigned rounds_without_growth_ = 0;
    bool is_way_known_ = false;

    Clock::duration shortest_{};
    Clock::time_point shortest_at_{};
    bool is_shortest_old_ = false;
    std::optional<Clock::time_point> probe_ends_;

    size_t turn_ = 0;  // of the probing cycle
    Clock::time_point turn_began_{};

    uint64_t newly_acked_ = 0;
    Clock::time_point burst_began_{};
    uint64_t burst_bytes_ = 0;
    std::array<Sample, 3> bursts_{};  // bytes above what was to be expected
};

}  // namespace torvale::quic
