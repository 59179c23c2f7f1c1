#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/address.h"
#include "crypto/secret.h"
#include "crypto/x25519.h"
#include "netstack/congestion.h"
#include "options/vpn_node.h"
#include "proxy/wireguard/node.h"
#include "proxy/wireguard/packet_template.h"

namespace torvale::wireguard {

// How messages are made to look like noise. Arrays have a place for each kind of message.
struct DisguiseSettings {
    struct Header {
        uint32_t least;
        uint32_t most;

        bool operator==(const Header&) const = default;
    };
    static constexpr std::array<Header, 4> kPlainHeaders{{{1, 1}, {2, 2}, {3, 3}, {4, 4}}};

    bool is_version_3 = false;
    std::array<size_t, 4> prefix{};                 // random bytes in front
    std::array<Header, 4> headers = kPlainHeaders;  // what stands for the type

    // Datagrams without meaning before each first message of a handshake.
    std::vector<PacketTemplate> first_packets;
    std::vector<PacketTemplate> later_packets;  // in place of those, for `first_packets_pause`
    std::chrono::seconds first_packets_pause{0};
    uint32_t junk_count = 0;
    uint32_t least_junk = 0;
    uint32_t most_junk = 0;  // sizes stay below it

    std::optional<Secret<32>> header_key;
    bool has_trailers = false;

    bool changes_nothing() const;
};

// Some servers want these bytes behind the type of each message.
using Reserved = std::array<uint8_t, 3>;

struct PeerSettings {
    Address server;
    X25519PublicKey public_key;
    Secret<32> preshared_key;  // zeros: none
    Reserved reserved{};
    std::vector<IpNetwork> allowed;
};

// All that a node's tunnel needs, checked.
struct VpnSettings {
    X25519PrivateKey key;
    std::vector<IpAddress> addresses;  // inside
    std::vector<PeerSettings> peers;
    std::vector<PlainDnsServer> dns_servers;  // inside; none: names are resolved outside
    std::chrono::seconds refresh_interval{0};
    std::chrono::seconds keepalive{0};
    size_t mtu = 0;
    netstack::Congestion congestion = netstack::Congestion::Cubic;
    std::shared_ptr<const DisguiseSettings> disguise;  // null: none
};

Result<VpnSettings> read_settings(const WireGuardOptions& options);

}  // namespace torvale::wireguard
