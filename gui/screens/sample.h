#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "screens/app.h"

namespace torvale {

// An account as the screens may meet it, without anything behind them.
struct Sample {
    explicit Sample(size_t nodes = 7);

    Cell<ConnectionState> connection;
    ConnectAccount account;
    Cell<Preferences> preferences;
    LatencyTester latency;
    std::optional<Allowance> left = Allowance{.free = 432'642'458, .vip = 2'147'483'648};
    TrafficNotice notice = TrafficNotice::None;
    std::string new_version;
    AccountState account_state;
    App app;
};

// What a user may have before him.
struct Scene {
    const char* name;
    std::function<void(Sample&)> arrange;
    double height = 688, width = 420;
};
const std::vector<Scene>& scenes();

}  // namespace torvale
