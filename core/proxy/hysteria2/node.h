#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "options/endpoint.h"
#include "outbound/node_config.h"
#include "proxy/hysteria2/realm.h"
#include "proxy/hysteria2/windows.h"

namespace torvale {

// Zeros and empty texts are not given.
struct Hysteria2Options : NodeOptions {
    Endpoint server;
    std::string ports;         // to hop between, as "20000-30000,443"
    std::string hop_interval;  // seconds, or a range of them
    std::string password;
    BrutalRates rates;
    NodeTls tls;
    std::optional<HysteriaRealm> realm;
    std::string obfuscation;
    std::string obfuscation_password;
    uint32_t min_packet_size = 0;  // with the obfuscation "gecko"
    uint32_t max_packet_size = 0;
    uint32_t congestion_window = 0;  // packets
    std::string bbr_profile;
    uint32_t udp_mtu = 0;
    std::chrono::seconds handshake_timeout{0};
    HysteriaWindows windows;
};

std::shared_ptr<const NodeOptions> read_hysteria2_options(SectionReader& reader);

}  // namespace torvale
