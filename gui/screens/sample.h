#pragma once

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

}  // namespace torvale
