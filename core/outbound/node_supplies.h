#pragma once

#include <memory>

#include "async/task_scope.h"

namespace torvale {

class Home;
class KeptVpnSessions;
class TlsConnectors;

// What the clients of all nodes are built from, beside the options of each.
struct NodeSupplies {
    // For sessions that outlast the connection that needed them first. On the main loop; it ends
    // with the core, so whoever owns a session ends it.
    TaskScope scope;

    std::shared_ptr<TlsConnectors> tls;             // null: no TLS
    std::shared_ptr<const Home> home;               // for files that options name; may be null
    std::shared_ptr<KeptVpnSessions> vpn_sessions;  // that outlive a profile; null: none do
};

}  // namespace torvale
