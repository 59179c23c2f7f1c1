#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>

#include "base/clock.h"
#include "proxy/mieru/congestion.h"
#include "proxy/mieru/segment.h"
#include "proxy/mieru/session.h"

namespace torvale::mieru {

// One end of a session whose segments travel as datagrams: it sees to it that all bytes arrive, in
// their order, whatever becomes of single datagrams. Without sockets and clocks: it is told what
// comes and when, says what has to leave, and when it wants to be asked again.
class Delivery {
  public:
    struct Settings {
        Role role;
        uint32_t session;
        bool has_low_entropy;  // this end may send in that form
        size_t most_in_segment;
        size_t most_in_low_entropy;
        RoundTrip round_trip;  // as others have found it
    };

    // What has come in order goes to the inbox, and the session's end too.
    Delivery(const Settings& settings, Inbox& inbox, Clock::time_point now);

    // The user's side. A client's first write opens the session.
    bool has_room() const;  // for a whole write
    void write(Bytes data);
    void end();        // once all has arrived, the peer is told
    void break_off();  // the same, and that there was more to come

    void take(const SegmentHead& head, Buffer payload, Clock::time_point now);

    using Send = std::function<void(const SegmentHead&, Bytes payload, bool in_low_entropy)>;
    void send_due(Clock::time_point now, const Send& send);
    Clock::time_point due() const;

    // The user has taken so much that the peer should know it.
    bool has_new_room() const;

    bool is_open() const { return state_ == State::Open; }  // for the user
    bool is_over() const { return state_ == State::Over; }
    bool is_complete() const { return is_over() && !is_cut_; }  // the peer has got everything
    const RoundTrip& round_trip() const { return round_trip_; }

    struct Counts {
        uint64_t sent = 0;      // different segments
        uint64_t early = 0;     // sent again as others have overtaken them
        uint64_t timeouts = 0;  // sent again after a long silence
        uint32_t window = 0;
    };
    Counts counts() const;

  private:
    enum class State : uint8_t {
        Open,
        Ending,   // for its user it is over; the rest is on its way
        Closing,  // all has arrived; the peer is told that it is over
        Over,
    };
    struct Outgoing {
        bool is_opening;
        bool in_low_entropy;
        uint8_t pieces_left;
        Buffer payload;
        uint8_t times_sent = 0;
        uint8_t repeated_acks = 0;  // that want this one
        Clock::time_point sent{};
    };

    bool is_recovering() const { return first_ < recovered_at_; }
    uint32_t next_number() const { return first_ + uint32_t(outgoing_.size()); }
    size_t most_held() const;
    uint16_t window() const;
    SegmentHead head(SegmentType type, uint32_t number) const;

    void add(bool is_opening, Bytes payload);
    void take_ack(const SegmentHead& head, Clock::time_point now);
    void take_in_order(uint32_t number, Buffer payload, Clock::time_point now);
    void take_close(const SegmentHead& head);
    void finish(std::optional<Error> error);

    bool is_answered_soon() const;
    Clock::time_point timeout_of_first() const;
    void send(Outgoing& segment, uint32_t number, Clock::time_point now, const Send& send);
    void send_again(Clock::time_point now, const Send& send);
    void send_new(Clock::time_point now, const Send& send);
    void send_acks(Clock::time_point now, const Send& send);
    void send_closes(Clock::time_point now, const Send& send);

    const Settings settings_;
    Inbox& inbox_;
    State state_ = State::Open;
    bool is_begun_ = false;        // the session, by its client
    bool is_established_ = false;  // both ends know of it
    bool peer_has_low_entropy_ = false;

    // What the peer hasn't acknowledged: first what is on its way, then what was never sent.
    std::deque<Outgoing> outgoing_;
    uint32_t first_ = 0;  // number of the first one
    size_t on_way_ = 0;
    uint32_t lost_ = 0;           // of the first ones, so many seem to be
    uint32_t sent_again_ = 0;     // the last time
    uint32_t sent_again_to_ = 0;  // number of the one behind them
    uint32_t recovered_at_ = 0;   // where the last loss will have been made good
    uint32_t peer_window_ = 16;
    Congestion congestion_;
    RoundTrip round_trip_;

    uint32_t next_wanted_ = 0;
    std::map<uint32_t, Stored> early_;  // came before others that belong in front of them
    std::optional<Clock::time_point> ack_due_;
    unsigned acks_owed_ = 0;  // at once
    unsigned gap_acks_ = 0;   // about the same missing segment
    uint16_t told_window_ = SegmentHead::kMostWindow;

    Clock::time_point heard_;
    Clock::time_point progress_;  // when the last segment was acknowledged
    Clock::time_point spoken_;
    Clock::duration longest_silence_;
    unsigned closes_ = 0;
    Clock::time_point next_close_{};
    bool owes_close_answer_ = false;
    bool is_cut_ = false;  // the peer doesn't get everything
    Counts counts_;
};

}  // namespace torvale::mieru
