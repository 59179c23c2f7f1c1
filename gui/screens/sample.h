#pragma once

#include "screens/app.h"

namespace torvale {

// An account as the screens may meet it, without anything behind them.
struct Sample {
    Sample();

    Cell<ConnectionState> connection;
    ConnectAccount account;
    Cell<Preferences> preferences;
    LatencyTester latency;
    App app;
};

}  // namespace torvale
