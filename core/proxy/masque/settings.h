#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "base/address.h"
#include "netstack/congestion.h"
#include "options/vpn_node.h"
#include "proxy/masque/node.h"
#include "quic/options.h"
#include "tls/client_options.h"

namespace torvale::masque {

enum class Mode : uint8_t {
    Http3,
    Http2,
    Connections,  // over HTTP/3: each connection is a request of its own, and there are no packets
};

// Where requests for the tunnel go.
struct Endpoint {
    std::string scheme;
    std::string authority;  // as written
    std::string path;

    std::string authority_with_port() const;
};

// All that a node's tunnel needs, checked.
struct VpnSettings {
    Mode mode = Mode::Http3;
    Address server;
    TlsClientOptions tls;
    Endpoint endpoint;
    std::vector<IpAddress> addresses;  // inside
    size_t mtu = 1280;
    std::chrono::seconds handshake_limit{0};  // 0: the usual one
    quic::TransportOptions transport;
    netstack::Congestion congestion = netstack::Congestion::Cubic;
    std::vector<PlainDnsServer> dns_servers;  // inside; none: names are resolved outside
};

Result<VpnSettings> read_settings(const MasqueOptions& options);

}  // namespace torvale::masque
