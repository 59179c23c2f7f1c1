#pragma once

#include <vector>

#include "inbound/listener_set.h"
#include "options/general_settings.h"
#include "proxy/catalogue/read_listeners.h"
#include "server/supplies.h"

namespace torvale {

struct ListenerPlan {
    std::vector<ListenerSpec> listeners;
    std::vector<ListenerFault> faults;  // of those that can't even be tried
};

// The listeners that a profile asks for: first the ports of its general settings, then its own
// list.
ListenerPlan plan_listeners(const GeneralSettings& settings, const ProfileListeners& listeners,
                            ServerSupplies supplies);

}  // namespace torvale
