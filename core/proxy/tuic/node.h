#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "options/endpoint.h"
#include "options/node_tls.h"
#include "options/udp_over_stream.h"
#include "outbound/node_config.h"

namespace torvale {

// Zeros and empty texts are not given.
struct TuicOptions : NodeOptions {
    Endpoint server;
    std::string ip;     // to dial in place of the server's name
    std::string token;  // the login of version 4; without one version 5 logs in by the next two
    std::string uuid;
    std::string password;
    NodeTls tls;
    bool reduce_rtt = false;
    bool fast_open = false;
    std::chrono::milliseconds heartbeat_interval{0};
    std::chrono::milliseconds request_timeout{0};
    std::string udp_relay_mode;
    uint32_t max_udp_packet = 0;
    UdpOverStream udp_over_stream;
    uint32_t max_open_streams = 0;
    std::string congestion_controller;
    uint32_t congestion_window = 0;  // packets
    std::string bbr_profile;
    uint32_t stream_window = 0;  // bytes that may come in, as the next one
    uint32_t connection_window = 0;
    bool mtu_discovery = true;
    uint32_t max_datagram_frame = 0;
};

std::shared_ptr<const NodeOptions> read_tuic_options(SectionReader& reader);

}  // namespace torvale
