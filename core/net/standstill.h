#pragma once

#include <chrono>
#include <cstddef>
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

// What a stream moves without a break. Where streams have no windows, everybody who shares the way
// with a large transfer stands still once its reader pauses, so whoever comes new keeps away.
class Transfer {
  public:
    void move(size_t bytes) {
        if (!goes_on()) moved_ = 0;
        moved_ += bytes;
        last_ = Clock::now();
    }
    bool is_large() const { return moved_ > 256 * 1024 && goes_on(); }

  private:
    bool goes_on() const { return Clock::now() - last_ < std::chrono::seconds(2); }

    size_t moved_ = 0;
    Clock::time_point last_;
};

}  // namespace torvale
