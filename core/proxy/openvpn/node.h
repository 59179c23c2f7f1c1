#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "options/endpoint.h"
#include "options/vpn_node.h"
#include "outbound/node_config.h"

namespace torvale {

// Keys and certificates are texts in the forms that OpenVPN writes. Zeros and empty texts are not
// given.
struct OpenVpnOptions : NodeOptions {
    Endpoint server;
    Network network = Network::Udp;
    std::string cipher;  // a canonical name, as is the next one
    std::string auth;
    std::vector<std::string> data_ciphers;  // as written
    std::string data_ciphers_fallback;
    std::string ca;
    std::string certificate;
    std::string key;
    std::string tls_auth;  // at most one of the next three
    std::string tls_crypt;
    std::string tls_crypt_v2;
    std::optional<uint8_t> key_direction;
    std::string username;
    std::string password;
    TextMap peer_info;
    bool comp_lzo = false;
    std::chrono::seconds ping{0};
    std::chrono::seconds ping_restart{0};
    std::chrono::seconds handshake_timeout{0};
    std::optional<std::chrono::seconds> transition_window;
    uint32_t mtu = 0;
    std::string stack_congestion_controller;

    // Who resolves names inside the tunnel. Absent: nobody does; empty: none of those that are
    // given can be used.
    std::optional<std::vector<PlainDnsServer>> dns;
};

std::shared_ptr<const NodeOptions> read_openvpn_options(SectionReader& reader);

// The name of a cipher as servers and clients tell it to each other.
std::string normalize_openvpn_cipher(std::string_view name);

}  // namespace torvale
