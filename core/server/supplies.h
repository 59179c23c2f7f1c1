#pragma once

#include <memory>

#include "base/slot.h"
#include "server/access.h"
#include "tls/connector.h"

namespace torvale {

// What the servers of all listeners are built from, beside the options of each.
struct ServerSupplies {
    std::shared_ptr<const Slot<AccessPolicy>> access;

    // For requests that name an https URL to a port without a tunnel. May be null.
    std::shared_ptr<TlsConnector> tls;
};

}  // namespace torvale
