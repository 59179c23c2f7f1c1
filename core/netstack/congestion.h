#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "netstack/rtt.h"
#include "netstack/time.h"

namespace torvale::netstack {

enum class Congestion : uint8_t { Cubic, Reno, Bbr };

// By its name in profiles. For any other, the second gives Cubic.
std::optional<Congestion> find_congestion(std::string_view name);
Congestion congestion_of(std::string_view name);

// What was known about the way when a segment left, to measure its speed once
// it has arrived.
struct SendMark {
    uint64_t delivered = 0;
    Time delivered_at = 0;
    Time first_sent_at = 0;
    bool had_little_to_send = false;
};

// What one acknowledgement has told.
struct AckNews {
    Time now;
    uint32_t delivered;    // bytes that have newly arrived
    uint64_t lost_before;  // bytes that had ever been given up when it came
    uint64_t lost;         // and now
    uint32_t in_flight_before;
    uint32_t in_flight;
    bool was_limited;    // the window, and not the user, held the sender back
    bool is_recovering;  // fast recovery sets the window itself
    bool has_timed_out;  // since the last loss was mended
    bool may_be_late;    // the peer may have waited before it answered
    std::optional<Time> round_trip;
    const SendMark* newest;  // of the last segment to leave among those that
                             // arrived; may be null
    Time newest_sent_at;
};

// Decides how many bytes may be under way. Everything is counted in bytes; the
// recovery of losses sets the window itself while it lasts.
class CongestionControl {
  public:
    static constexpr uint32_t kMostWindow = 4 * 1024 * 1024;

    static std::unique_ptr<CongestionControl> make(Congestion kind, uint32_t segment_size,
                                                   uint32_t seed, Time now);
    explicit CongestionControl(uint32_t segment_size);
    virtual ~CongestionControl() = default;

    void set_segment_size(uint32_t size);

    virtual void on_loss() = 0;
    virtual void on_timeout(bool again) = 0;
    virtual void on_ack(const AckNews& news, const RoundTrip& way) = 0;
    virtual void on_idle(Time /*now*/, bool /*for_long*/) {}

    // True: the window is the algorithm's own during recovery too, and `pause`
    // holds segments back.
    virtual bool paces() const { return false; }
    virtual std::optional<Time> pause(Time /*now*/) const { return {}; }  // until when
    virtual SendMark on_sent(uint32_t /*size*/, uint32_t /*segments*/, uint32_t /*in_flight*/,
                             Time /*now*/) {
        return {};
    }
    virtual void ran_dry(uint32_t /*in_flight*/) {}  // nothing is left to send
    virtual size_t batch(size_t most, Time /*least_round_trip*/) const { return most; }

    uint32_t window = 0;
    uint32_t threshold = ~uint32_t{0};  // below it the window doubles each round trip
    uint32_t segment_size = 0;
};

uint32_t first_congestion_window(uint32_t segment_size);

std::unique_ptr<CongestionControl> make_bbr(uint32_t segment_size, uint32_t seed, Time now);

}  // namespace torvale::netstack
