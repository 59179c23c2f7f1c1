#pragma once

#include <memory>

#include "options/section_reader.h"
#include "outbound/node_config.h"

// Nodes without a server behind them.
namespace torvale {

class TlsConnectors;

Result<std::shared_ptr<Outbound>> build_direct(const NodeConfig& node, TlsConnectors*);
Result<std::shared_ptr<Outbound>> build_reject(const NodeConfig& node, TlsConnectors*);
Result<std::shared_ptr<Outbound>> build_dns(const NodeConfig& node, TlsConnectors*);

std::shared_ptr<const NodeOptions> read_rematch_options(SectionReader& reader);
Result<std::shared_ptr<Outbound>> build_rematch(const NodeConfig& node, TlsConnectors*);

}  // namespace torvale
