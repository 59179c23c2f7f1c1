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

    // Something was tried in vain from `began` to `ended`. `count` is called now, soon, or never.
    void failed(Clock::time_point began, Clock::time_point ended, Count count);

    // The same for something that was connected when it began, and got no answer until now.
    void kept_silent(Clock::time_point began, Count count);

    // Somebody has answered now, this long after he was asked.
    void answered(Clock::duration elapsed);
    bool is_answered(Clock::time_point since) const {
        return !answers_.empty() && answers_.back() >= since;
    }

    void forget() { *this = {}; }

  private:
    struct Held {
        Clock::time_point began;
        Clock::time_point until;
        Count count;
    };

    bool is_from_silence(Clock::time_point began) const;
    void judge(Held failure);  // which counts if somebody has answered, or will, in its time

    std::vector<Held> held_;                 // nobody has answered yet
    std::deque<Clock::time_point> answers_;  // the latest
    bool is_silent_ = false;                 // something has failed, and nobody answered in time
    std::optional<Clock::time_point> silent_until_;
};

}  // namespace torvale
