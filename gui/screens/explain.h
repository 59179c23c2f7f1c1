#pragma once

#include <functional>
#include <optional>
#include <string>

#include "screens/app.h"

namespace torvale {

// When there is free data again, as far as that is known.
std::string reset_time(const App& app);

// Why a node can't be used, and why there is no connection.
std::string explain(const App& app, std::optional<UnusableReason> reason);
std::string explain(const App& app, const ConnectFailure& failure);

// Why the core didn't start.
std::string explain_core(const Error& error);

struct NextStep {
    std::string name;
    std::function<void()> take;
};

// What the user can do about it, if anything.
std::optional<NextStep> next_step(App& app, std::optional<UnusableReason> reason);
std::optional<NextStep> next_step(App& app, const ConnectFailure& failure);

}  // namespace torvale
