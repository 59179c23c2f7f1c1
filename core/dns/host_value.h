#pragma once

#include <optional>
#include <string>
#include <vector>

#include "dns/config.h"

namespace torvale {

// What a profile has for a name: addresses, another name, "lan" or "script:NAME". Absent: these
// texts are no answer.
std::optional<decltype(HostsRecord::value)> read_host_value(const std::vector<std::string>& texts);

}  // namespace torvale
