#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/address.h"
#include "crypto/hash.h"
#include "netstack/congestion.h"
#include "options/vpn_node.h"
#include "proxy/openvpn/control_wrap.h"
#include "proxy/openvpn/key_exchange.h"
#include "proxy/openvpn/node.h"
#include "proxy/openvpn/push_reply.h"
#include "tls/client_options.h"

namespace torvale::openvpn {

// All that a node's tunnel needs, checked. Absent times are not set.
struct VpnSettings {
    Address server;
    Network network = Network::Udp;
    WrapKeys wrap;
    TlsClientOptions tls;
    std::string options;    // as both sides compare them
    std::string peer_info;  // what the client tells of itself
    Credentials credentials;
    CipherChoice ciphers;
    Hash hash = Hash::Sha256;
    bool has_compression = false;
    std::optional<std::chrono::seconds> ping;
    std::optional<std::chrono::seconds> ping_restart;
    std::optional<std::chrono::seconds> handshake_limit;
    std::chrono::seconds transition{3600};  // that an old key holds beside the new one
    size_t mtu = 1500;
    netstack::Congestion congestion = netstack::Congestion::Cubic;
    std::vector<PlainDnsServer> dns_servers;  // inside; none: names are resolved outside
};

Result<VpnSettings> read_settings(const OpenVpnOptions& options);

}  // namespace torvale::openvpn
