#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "base/clock.h"

namespace torvale {

enum class PressureLevel : uint8_t { Normal, Armed, Triggered };

struct WatchdogSettings {
    uint64_t limit = 0;   // bytes of this process; 0: watch what the system has left
    uint64_t margin = 0;  // bytes to keep free; 0: chosen by the judge
    bool report_only = false;

    bool operator==(const WatchdogSettings&) const = default;
};

struct MemorySample {
    std::optional<uint64_t> usage;      // of this process; each absent when it can't be read
    std::optional<uint64_t> available;  // to all programs
};

// Tells from samples of the memory when it gets short. It knows no clock and takes no measures.
class MemoryJudge {
  public:
    enum class Trigger : uint8_t {
        Threshold,
        Rate,  // at this growth the limit will be reached in a moment
    };

    struct Verdict {
        PressureLevel level = PressureLevel::Normal;
        std::optional<Trigger> trigger;  // set when it is time to act
        bool has_changed = false;        // the level, since the last sample
        bool should_release = false;     // what pools keep is worth more to others now
        Clock::duration next;            // until the next sample
    };

    explicit MemoryJudge(WatchdogSettings settings) : settings_(settings) {}

    Verdict judge(const MemorySample& sample, size_t connections, Clock::time_point now);

    // From the next sample on, look closely and watch the growth for a while.
    void expect_growth() { is_growth_expected_ = true; }

  private:
    struct Anchor {
        Clock::time_point at;
        uint64_t usage;
    };

    // Whether less than `margins` margins are left. Absent when nobody can tell.
    std::optional<bool> is_within(uint64_t margins, const MemorySample& sample) const;
    PressureLevel next_level(const MemorySample& sample) const;
    void choose_interval(Clock::time_point now);
    bool grows_too_fast(const MemorySample& sample, Clock::time_point now) const;
    bool have_many_ended(const MemorySample& sample, size_t connections, Clock::time_point now);

    const WatchdogSettings settings_;
    PressureLevel level_ = PressureLevel::Normal;
    Clock::duration interval_{};
    bool is_growth_expected_ = false;
    std::optional<Anchor> anchor_;
    std::optional<Clock::time_point> last_release_;
    size_t connections_ = 0;
};

}  // namespace torvale
