#pragma once

#include "options/listener_config.h"
#include "yaml/value.h"

namespace torvale {

// Reads one entry of a profile's `tunnels`: a mapping, or a line such as
// "tcp/udp,127.0.0.1:53,dns.example:53,proxy". Throws an `OptionError`.
TunnelConfig read_tunnel(const YamlValue& entry);

}  // namespace torvale
