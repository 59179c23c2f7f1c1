#pragma once

#include <memory>

#include "base/error.h"
#include "base/matchers.h"
#include "profile/sniffer_config.h"
#include "tunnel/sniffer.h"

namespace torvale {

// Null when sniffing is off. Databases may be read: not for the main loop.
Result<std::shared_ptr<Sniffer>> build_sniffer(const SnifferConfig& config,
                                               RuleResources& resources);

}  // namespace torvale
