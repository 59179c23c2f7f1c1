#pragma once

#include <string>
#include <vector>

#include "base/error.h"
#include "options/node_tls.h"
#include "realm/control_client.h"

namespace torvale {

class TlsConnectors;

// The rendezvous server over which a client behind one NAT finds a server behind another.
struct HysteriaRealm {
    std::string server_url;
    std::string token;
    std::string id;
    std::vector<std::string> stun_servers;
    NodeTls tls;        // towards the rendezvous server
    std::string proxy;  // the outbound that leads there, for servers only; may be empty

    bool operator==(const HysteriaRealm&) const = default;
};

// The keys of a realm that say how to speak with its server.
NodeTls read_realm_tls(SectionReader& reader);

Result<realm::ControlServer> build_control_server(const HysteriaRealm& options,
                                                  TlsConnectors* connectors);

}  // namespace torvale
