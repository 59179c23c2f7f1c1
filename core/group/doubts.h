#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "base/clock.h"

namespace torvale {

// Tells failures of members from those of the network. Without one everybody fails, and whoever is
// tried most fails most. So a failure counts if somebody answered at that time, and is forgotten
// otherwise.
class Doubts {
  public:
    using Count = std::move_only_function<void()>;

    // How soon somebody has to answer: what gets through then was lost before, and sent again.
    static constexpr std::chrono::seconds kInTime{3};

    // Something that began then was in vain. `count` is called now, later, or never: an answer
    // counts from `began` until `until`.
    void failed(Clock::time_point began, Clock::time_point until, Count count);

    // Somebody has answered now, this long after he was asked.
    void answered(Clock::duration elapsed);

    void forget() { *this = {}; }

  private:
    struct Held {
        Clock::time_point began;
        Clock::time_point until;
        Count count;
    };

    bool is_from_silence(Clock::time_point began) const;

    std::vector<Held> held_;                 // nobody has answered yet
    std::deque<Clock::time_point> answers_;  // the latest
    bool is_silent_ = false;                 // something has failed, and nobody answered in time
    std::optional<Clock::time_point> silent_until_;
};

}  // namespace torvale
