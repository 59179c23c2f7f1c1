#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "netstack/byte_queue.h"
#include "netstack/congestion.h"
#include "netstack/ring.h"
#include "netstack/rtt.h"
#include "netstack/tcp_segment.h"
#include "netstack/time.h"

namespace torvale::netstack {

// A range of sequence numbers that is under way, at most one segment long.
struct SentSegment {
    uint32_t begin = 0;
    uint32_t end = 0;
    bool has_fin = false;
    bool is_sacked = false;
    bool is_lost = false;
    bool is_resent = false;   // since it was lost
    bool was_resent = false;  // ever: its round trip can't be told
    Time sent_at = 0;
    SendMark mark;

    uint32_t size() const { return end - begin; }
};

// The half of a connection that gets bytes to the peer: it keeps them until
// they are acknowledged, finds out which were lost (RACK and tail-loss probes,
// RFC 8985, or three repeated answers where the peer has no SACK), and says how
// many more may leave. What leaves when is the connection's business.
class TcpSender {
  public:
    static constexpr size_t kMostHeld = 2 * 1024 * 1024;
    static constexpr size_t kMostUnsent = 512 * 1024;

    TcpSender(uint32_t first, std::unique_ptr<CongestionControl> control)
        : first_(first),
          oldest_(first),
          next_(first),
          held_from_(first + 1),
          highest_sacked_(first),
          recovered_at_(first),
          control_(std::move(control)) {}

    // Sequence numbers: of our SYN, the oldest that is not acknowledged, the next
    // to send.
    uint32_t first() const { return first_; }
    uint32_t oldest() const { return oldest_; }
    uint32_t next() const { return next_; }
    bool is_all_acknowledged() const { return oldest_ == next_; }

    CongestionControl& control() const { return *control_; }
    const RoundTrip& round_trip() const { return way_; }
    uint32_t segment_size() const { return control_->segment_size; }

    // The user's bytes.
    size_t room() const;
    ByteQueue& bytes() { return bytes_; }
    void release_memory() {
        bytes_.release();
        segments_.release();
    }
    bool has_memory() const { return bytes_.has_memory() || segments_.has_memory(); }
    uint32_t unsent() const;
    size_t offset_of(uint32_t sequence) const { return sequence - held_from_; }

    void opened(bool sacks, uint32_t window,
                uint32_t set_by);  // the handshake is over
    void sent_syn() { next_ = first_ + 1; }
    void measured_handshake(Time sample, Time now) { way_.add(sample, now); }

    // What the peer's window has room for from this sequence number on.
    uint32_t window_from(uint32_t sequence) const;
    uint32_t window() const { return window_; }

    // Bytes that are on their way right now, as far as one can tell.
    uint32_t in_flight() const;

    // An acknowledgement between `oldest` and `next`. True: it told something
    // new.
    bool on_ack(const TcpSegment& segment, uint32_t window, Time now);

    void sent(uint32_t size, bool has_fin, uint32_t piece, Time now);
    void resent(size_t place, uint32_t size, Time now);
    const Ring<SentSegment>& under_way() const { return segments_; }
    std::optional<size_t> next_lost() const;  // that was not sent again
    bool is_limited = false;  // the window kept something back since the last acknowledgement

    void set_segment_size(uint32_t size);
    void give_up_longer_than(uint32_t size);  // the path has become narrower

    void on_timeout(Time now);
    void on_reordering_over(Time now);
    std::optional<size_t> segment_to_probe() const;
    void probed(bool with_new_data, uint32_t end);

    void arm_timeout(Time now) { timeout_at = now + way_.timeout(doublings); }
    void arm_probe(Time now);

    Time timeout_at = kNever;
    Time probe_at = kNever;
    Time reordering_over_at = kNever;
    uint32_t doublings = 0;  // of the timeout
    uint32_t timeouts = 0;   // without any progress

  private:
    enum class Recovery : uint8_t { None, Fast, AfterTimeout };
    enum class Probe : uint8_t { None, NewData, Repeated };

    // What one acknowledgement has shown, gathered from the segments that it
    // covers.
    struct Finding {
        uint32_t highest_before;  // that had been acknowledged in any way
        uint32_t delivered = 0;
        size_t segments = 0;
        bool has_sacks = false;
        bool has_duplicate = false;
        bool has_resent = false;
        std::optional<Time> clean_sent_at = {};  // of the last that was sent only once
        Time newest_sent_at = 0;
        uint32_t newest_end = 0;
        std::optional<SendMark> newest = {};
    };

    bool update_window(const TcpSegment& segment, uint32_t window);
    void read_sacks(const TcpSegment& segment, Finding& finding, Time now);
    void drop_acknowledged(uint32_t up_to, Finding& finding, Time now);
    void learn(const SentSegment& segment, Finding& finding, Time now);
    void forget(const SentSegment& segment, uint32_t size);
    void give_up(SentSegment& segment);
    void find_lost(Time now);
    void find_lost_by_repeats(bool advanced);
    void begin_recovery(uint32_t in_flight);
    void follow_recovery(uint32_t delivered);
    void set_recovery_window(uint32_t delivered);

    const uint32_t first_;
    uint32_t oldest_;
    uint32_t next_;
    uint32_t held_from_;  // sequence number of the first byte held
    uint32_t window_ = 0;
    uint32_t window_set_by_ = 0;
    ByteQueue bytes_;

    Ring<SentSegment> segments_;  // cover `oldest` to `next`
    uint32_t sacked_bytes_ = 0;
    uint32_t lost_bytes_ = 0;
    uint32_t resent_bytes_ = 0;
    uint64_t ever_lost_ = 0;
    uint32_t highest_sacked_;
    uint32_t most_in_flight_ = 0;  // since the last acknowledgement
    uint32_t repeats_ = 0;
    bool sacks_ = false;

    Recovery recovery_ = Recovery::None;
    uint32_t recovered_at_;  // once this is acknowledged
    uint32_t recovery_delivered_ = 0;
    uint32_t recovery_sent_ = 0;
    uint32_t recovery_in_flight_ = 0;  // when it began

    // RACK: what was sent before a segment that has arrived should have arrived
    // too.
    bool has_latest_ = false;
    bool sees_reordering_ = false;
    Time latest_sent_at_ = 0;
    Time latest_took_ = 0;
    uint32_t latest_end_ = 0;
    uint32_t patience_ = 1;  // quarters of the shortest round trip
    uint32_t patience_lasts_ = 0;
    std::optional<uint32_t> patience_raised_at_;

    Probe probe_ = Probe::None;
    uint32_t probe_end_ = 0;

    RoundTrip way_;
    std::unique_ptr<CongestionControl> control_;
};

}  // namespace torvale::netstack
