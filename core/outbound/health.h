#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>

#include "base/clock.h"
#include "outbound/proxy_control.h"

namespace torvale {

// What the tests of one proxy or group have shown: the last ten of all, and the last ten for each
// of the sixteen addresses tested last.
class Health {
  public:
    struct Measured {
        std::chrono::milliseconds delay{};  // at least 1
        bool accepted = true;               // the answer was one of those expected
    };

    static constexpr uint32_t kNoDelay = 65535;  // slower than any

    // Absent: the test failed. Tests that somebody asked for keep their address remembered longer.
    void record(const std::string& url, std::optional<Measured> result, bool remember);

    // By the last test of this address, else of any. What was never tested counts as alive.
    bool is_alive(const std::string& url) const { return !failing_since(url); }

    // When the first of the latest of those tests failed, which were all in vain.
    std::optional<Clock::time_point> failing_since(const std::string& url) const {
        return tests_of(url).failing_since;
    }
    bool has_answered_since(Clock::time_point then) const {  // whatever was tested
        return answered_ >= then;
    }

    // Only tests of the same address can be compared.
    uint32_t last_delay(const std::string& url) const;
    std::optional<double> usual_delay(const std::string& url) const;  // the median

    void show(ProxyState& state) const;

  private:
    struct Tests {
        std::deque<DelayRecord> history;
        std::optional<Clock::time_point> failing_since;

        void add(std::optional<std::chrono::milliseconds> delay);
    };
    const Tests& tests_of(const std::string& url) const;

    Tests all_;
    std::optional<Clock::time_point> answered_;
    std::deque<std::string> recent_;  // addresses, the oldest first
    std::map<std::string, Tests, std::less<>> by_url_;
};

}  // namespace torvale
