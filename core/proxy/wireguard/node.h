#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "options/endpoint.h"
#include "options/vpn_node.h"
#include "outbound/node_config.h"

namespace torvale {

struct WireGuardPeer {
    Endpoint server;
    std::string public_key;
    std::string pre_shared_key;
    std::vector<uint8_t> reserved;
    std::vector<std::string> allowed_ips;  // empty: all
};

// How packets are made to look like noise. Zeros and empty texts are not given.
struct AmneziaOptions {
    uint32_t version = 0;
    uint32_t jc = 0;
    uint32_t jmin = 0;
    uint32_t jmax = 0;
    std::array<uint32_t, 4> s{};  // s1 to s4, and so on
    std::array<std::string, 4> h;
    std::array<std::string, 5> i;
    std::array<std::string, 3> j;
    int64_t itime = 0;  // seconds
    std::string header_protection_key;
    bool random_trailers = false;

    // The first of the keys that is set and that only version 3 has.
    std::string needs_version_3;
};

struct WireGuardOptions : NodeOptions {
    std::string ip;
    std::string ipv6;
    std::string private_key;
    std::vector<WireGuardPeer> peers;  // at least one
    std::string stack_congestion_controller;

    // Who resolves names inside the tunnel. Absent: nobody does; empty: none of those that are
    // given can be used.
    std::optional<std::vector<PlainDnsServer>> dns;
    std::optional<AmneziaOptions> amnezia;
    uint32_t mtu = 0;                          // 0: the default
    uint32_t persistent_keepalive = 0;         // seconds
    std::chrono::seconds refresh_interval{0};  // of the peers' addresses; 0: never
};

std::shared_ptr<const NodeOptions> read_wireguard_options(SectionReader& reader);

}  // namespace torvale
