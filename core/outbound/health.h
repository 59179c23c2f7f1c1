#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>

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

    // It wasn't the network that made the last test of this address fail. Lists show failures at
    // once, but what follows counts them only from now on.
    void confirm_failure(const std::string& url);

    // By the last test of this address, else of any. What was never tested counts as alive.
    bool is_alive(const std::string& url) const;

    // Only tests of the same address can be compared.
    uint32_t last_delay(const std::string& url) const;
    std::optional<double> usual_delay(const std::string& url) const;  // the median

    uint64_t version() const { return version_; }  // rises with every result that counts
    void show(ProxyState& state) const;

  private:
    struct ForUrl {
        std::deque<DelayRecord> history;
        bool is_alive = true;
        uint32_t delay = kNoDelay;
    };

    bool is_alive_ = true;
    std::deque<DelayRecord> history_;
    std::deque<std::string> recent_;  // addresses, the oldest first
    std::map<std::string, ForUrl, std::less<>> by_url_;
    uint64_t version_ = 0;
};

}  // namespace torvale
