#pragma once

#include <chrono>
#include <optional>

#include "base/clock.h"

namespace torvale {

// Tells whether a place that many pass one after the other is blocked: by a reader who pauses, or
// by a way that is full. Whoever comes new then does better to take another way.
class Standstill {
  public:
    // Stands while somebody waits there. One at a time.
    class Wait {
      public:
        explicit Wait(Standstill& place) : place_(place) { place_.since_ = Clock::now(); }
        Wait(const Wait&) = delete;
        ~Wait() { place_.since_.reset(); }

      private:
        Standstill& place_;
    };

    bool lasts() const { return since_ && Clock::now() - *since_ > std::chrono::milliseconds(500); }

  private:
    std::optional<Clock::time_point> since_;
};

}  // namespace torvale
