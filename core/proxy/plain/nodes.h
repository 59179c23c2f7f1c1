#pragma once

#include <memory>

#include "options/section_reader.h"
#include "outbound/node_config.h"
#include "outbound/node_supplies.h"

// Nodes without a server behind them.
namespace torvale {

Result<std::shared_ptr<Outbound>> build_direct(const NodeConfig& node, const NodeSupplies&);
Result<std::shared_ptr<Outbound>> build_reject(const NodeConfig& node, const NodeSupplies&);
Result<std::shared_ptr<Outbound>> build_dns(const NodeConfig& node, const NodeSupplies&);

std::shared_ptr<const NodeOptions> read_rematch_options(SectionReader& reader);
Result<std::shared_ptr<Outbound>> build_rematch(const NodeConfig& node, const NodeSupplies&);

}  // namespace torvale
