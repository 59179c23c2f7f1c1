#pragma once

#include <optional>

#include "api/context.h"
#include "ipc/stats.h"

namespace torvale {

// What the core takes of the machine. Without a view, and without an engine that is ready, that is
// only the memory of the process.
ipc::CoreStatsResult view_stats(const ApiContext& api, std::optional<ipc::StatsView> view);

}  // namespace torvale
