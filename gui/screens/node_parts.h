#pragma once

#include <string>
#include <string_view>

#include "screens/app.h"

namespace torvale {

// How a row tells of a node.

View node_flag(const NodeInfo& node);
View node_title(const NodeInfo& node);
View node_details(const NodeInfo& node, std::string note = {});

// Nothing when it isn't known. While it's measured anew it may say so, or what was measured last.
View node_delay(const App& app, const NodeInfo& node, bool tells_testing = true);
View load_legend(NodeLoad load);

// The flag of a country or region by its two letters, else a globe.
std::string flag_of(std::string_view region);

// What a byte costs: "(1.5x)".
std::string rate_of(const NodeInfo& node);

}  // namespace torvale
