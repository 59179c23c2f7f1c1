#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>

#include "async/task.h"
#include "base/setting_words.h"

namespace torvale {

struct LogLine {
    LogLevel level = LogLevel::Info;
    std::chrono::system_clock::time_point time;
    std::string text;
};

struct LogQueue;

// Reads the log for as long as it lives. Lines from all threads wait for it in a queue of 1024; a
// reader that falls behind loses the oldest and is told how many. Belongs to the loop it is made
// on.
class LogWatch {
  public:
    // AsSet: lines from `lowest` up, as far as the settings let them through too. Forced: whatever
    // the settings say.
    enum class Scope : uint8_t { AsSet, Forced };

    explicit LogWatch(LogLevel lowest, Scope scope = Scope::AsSet);
    LogWatch(LogWatch&&) = default;
    ~LogWatch();

    struct Lines {
        std::deque<LogLine> lines;
        uint64_t lost = 0;  // before these
    };
    Task<> wait();  // until there are lines
    Lines take();

  private:
    friend Task<> print_log(LogWatch watch);

    std::shared_ptr<LogQueue> queue_;
};

// Shows lines on standard error, "[INFO] text", and the last ones when it is dropped. While
// standard error is blocked, only this task waits.
Task<> print_log(LogWatch watch);

// Shows text on standard error whatever the settings say, by `print_log` where that runs. What
// can't be written is left out.
void tell(std::string_view text);

}  // namespace torvale
