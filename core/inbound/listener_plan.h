#pragma once

#include <memory>
#include <vector>

#include "base/slot.h"
#include "inbound/listener_set.h"
#include "options/general_settings.h"
#include "proxy/catalogue/read_listeners.h"
#include "server/access.h"
#include "tls/connector.h"

namespace torvale {

struct ListenerPlan {
    std::vector<ListenerSpec> listeners;
    std::vector<ListenerFault> faults;  // of those that can't even be tried
};

// The listeners that a profile asks for: first the ports of its general settings, then its own
// list. `tls` is for requests that name an https URL to a port without a tunnel, and may be null.
ListenerPlan plan_listeners(const GeneralSettings& settings, const ProfileListeners& listeners,
                            std::shared_ptr<const Slot<AccessPolicy>> access,
                            std::shared_ptr<TlsConnector> tls);

}  // namespace torvale
