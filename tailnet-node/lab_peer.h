#pragma once

#include <string>

#include "async/task.h"
#include "tailnet-node/settings.h"

namespace torvale::tailnet {

// Makes this computer, or a network namespace of it, a machine of the network: programs there reach
// the others and are reached through a network device. Tells on standard output what happens.
Task<> run_peer(Settings settings, std::string device, std::string network_namespace);

}  // namespace torvale::tailnet
