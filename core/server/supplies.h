#pragma once

#include <memory>
#include <string>

#include "base/slot.h"
#include "crypto/key_trials.h"
#include "server/access.h"
#include "server/kept_states.h"
#include "server/used_proofs.h"
#include "tls/connector.h"

namespace torvale {

class Home;
class HostResolver;
class ReplayFilter;
class TlsAcceptors;
class XhttpSessionBook;

// What the servers of all listeners are built from, beside the options of each.
struct ServerSupplies {
    std::shared_ptr<const Slot<AccessPolicy>> access;

    // For requests that name an https URL to a port without a tunnel. May be null.
    std::shared_ptr<TlsConnector> tls;

    std::shared_ptr<TlsConnectors> connectors;  // for servers that ask others in their own way

    std::shared_ptr<const Home> home;        // for files that options name; may be null
    std::shared_ptr<HostResolver> resolver;  // by the profile that runs
    std::shared_ptr<TlsAcceptors> acceptors;
    std::shared_ptr<UsedProofs> used_proofs;
    std::shared_ptr<ReplayFilter> hellos;
    std::shared_ptr<KeyTrials> trials = std::make_shared<KeyTrials>();
    std::shared_ptr<XhttpSessionBook> sessions;
    std::shared_ptr<KeptStates> kept;
    std::string listener;  // that the server is for; empty for a port of the general settings
};

}  // namespace torvale
