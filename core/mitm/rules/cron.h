#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "mitm/rules/records.h"

namespace torvale::mitm {

// When a script runs by itself, in the time of the place: "0 8 * * mon-fri", with or without a
// field for seconds in front.
class CronSchedule {
  public:
    using Time = std::chrono::sys_seconds;
    using Offset = std::function<std::chrono::seconds(Time)>;  // of the local time from UTC

    static Parsed<CronSchedule> parse(std::string_view expression);

    // Nothing when the next eight years have no such time. An hour that the clock goes through
    // twice counts once, unless every hour is meant.
    std::optional<Time> next_after(Time now, const Offset& offset) const;

  private:
    bool includes(std::chrono::sys_days day) const;

    // A bit for each value that is meant.
    uint64_t seconds_ = 0;
    uint64_t minutes_ = 0;
    uint64_t hours_ = 0;
    uint64_t days_ = 0;
    uint64_t months_ = 0;
    uint64_t weekdays_ = 0;
    bool any_day_ = false;  // written as "*"
    bool any_weekday_ = false;
};

}  // namespace torvale::mitm
