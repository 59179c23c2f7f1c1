#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "base/clock.h"
#include "base/random.h"
#include "net/stream.h"

namespace torvale::mieru {

// Says when a node's link has served long enough: nobody should see one that lasts for ever.
class Wear {
  public:
    // A link that nobody else will use is of no use soon after its session.
    Wear(unsigned multiplexing, bool is_shared)
        : most_traffic_(uint64_t{1} << (29 + multiplexing)),
          patience_(std::chrono::seconds(is_shared ? 120 + random_below(61) : 5)) {}

    void add_traffic(size_t bytes) { traffic_ += bytes; }
    void hear() {
        last_heard_ = Clock::now();
        asked_.reset();
    }
    void ask() {
        if (!asked_) asked_ = Clock::now();
    }

    // The server owes an answer for long. Should it be gone, nobody else need wait for it too.
    bool seems_dead() const { return silent_since().has_value(); }
    std::optional<Clock::time_point> silent_since() const {
        return asked_ && Clock::now() - *asked_ > std::chrono::seconds(3) ? asked_ : std::nullopt;
    }
    Clock::time_point last_heard() const { return last_heard_; }

    void change_sessions() { last_change_ = Clock::now(); }  // one begins or ends

    bool has_traffic_left() const { return traffic_ <= most_traffic_; }
    // By either clock: only the wall's goes on while the machine sleeps.
    Clock::duration age() const {
        return std::max<Clock::duration>(Clock::now() - begun_,
                                         std::chrono::abs(Clock::wall() - begun_at_));
    }

    // How long a link without sessions may wait for the next one.
    Clock::duration patience() const { return patience_; }
    Clock::duration idle() const { return Clock::now() - last_change_; }

  private:
    const uint64_t most_traffic_;
    const Clock::duration patience_;
    const Clock::time_point begun_ = Clock::now();
    const std::chrono::system_clock::time_point begun_at_ = Clock::wall();
    uint64_t traffic_ = 0;
    Clock::time_point last_change_ = begun_;
    Clock::time_point last_heard_ = begun_;
    std::optional<Clock::time_point> asked_;  // absent: it has answered since
};

// That a client may have open on one link.
inline constexpr size_t kMostSessions = 1000;

// A node's way to its server, which carries many sessions at a time.
class SharedLink {
  public:
    virtual ~SharedLink() = default;

    // One more session, which begins with its first write.
    virtual Result<std::unique_ptr<Stream>> open() = 0;

    virtual bool is_closed() const = 0;
    virtual bool has_sessions() const = 0;
    virtual bool takes_more() const = 0;
    virtual const Wear& wear() const = 0;  // of a node's end

    // Fails all sessions.
    virtual void close() = 0;
};

// For a new session, one that no other has.
uint32_t draw_session(const auto& is_taken) {
    for (;;) {
        const auto id = uint32_t(1 + random_below(UINT32_MAX));
        if (!is_taken(id)) return id;
    }
}

}  // namespace torvale::mieru
