#pragma once

#include <ngtcp2/ngtcp2.h>

#include <algorithm>
#include <memory>

#include "quic/congestion.h"

namespace torvale::quic {

// The library's own time and ours.
inline ngtcp2_tstamp to_stamp(Clock::time_point time) {
    return ngtcp2_tstamp(time.time_since_epoch().count());
}
inline Clock::time_point from_stamp(ngtcp2_tstamp stamp) {
    return Clock::time_point(Clock::duration(stamp));
}

// Puts a controller of ours into a connection of the library, which has no way in for one: the
// linker replaces the constructor of its simplest controller by one that hands every event on to a
// slot. See the options in cmake/libraries.cmake.
class ControllerSlot {
  public:
    explicit ControllerSlot(std::unique_ptr<CongestionController> controller)
        : controller_(std::move(controller)) {}

    // The slot that the connection takes which is made meanwhile on this thread.
    class ForNextConnection {
      public:
        explicit ForNextConnection(ControllerSlot* slot) { next_ = slot; }
        ForNextConnection(const ForNextConnection&) = delete;
        ~ForNextConnection() { next_ = nullptr; }
    };

    void replace(std::unique_ptr<CongestionController> controller);
    CongestionController& controller() { return *controller_; }

    // While closed, the connection sends nothing but acknowledgements.
    void open(bool is_open);

    // What the library's state says now.
    uint64_t in_flight() const { return stat_ ? stat_->bytes_in_flight : 0; }
    RoundTrip round_trip() const;
    const PacketCounts& packets() const { return packets_; }

    // How long the peer has owed an acknowledgement without giving any.
    Clock::duration silence(Clock::time_point now) const {
        return in_flight() ? now - owes_since_ : Clock::duration();
    }
    // This machine was too busy to listen in between, which was no silence of the peer's.
    void heard_late(Clock::time_point now, Clock::time_point due) {
        if (now > due) owes_since_ = std::min(owes_since_ + (now - due), now);
    }
    void ask_at_once();  // for one

    // When the latest packet left that was too large for some paths and arrived all the same.
    Clock::time_point large_arrival() const { return large_arrival_; }

    // The library forgets what is under way when a peer has moved and it may say no more to the new
    // address until it hears from there. Lets it look again at that time, so that it goes back to
    // the old address if the peer is as silent. Of several times the first counts.
    void look_again(Clock::time_point when);

    struct Events;  // for the library

  private:
    void follow(ngtcp2_conn_stat* stat);  // the window, and the size of datagrams
    void apply();

    static inline thread_local ControllerSlot* next_ = nullptr;

    std::unique_ptr<CongestionController> controller_;
    ngtcp2_conn_stat* stat_ = nullptr;  // the connection's; null before the first event
    size_t datagram_size_ = 0;
    PacketCounts packets_;
    Clock::time_point owes_since_{};
    Clock::time_point large_arrival_{};
    ngtcp2_tstamp looks_again_ = UINT64_MAX;
    bool is_open_ = true;
};

}  // namespace torvale::quic
