#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "options/endpoint.h"
#include "options/node_tls.h"
#include "outbound/node_config.h"

namespace torvale {

// Zeros and empty texts are not given.
struct HysteriaOptions : NodeOptions {
    Endpoint server;
    std::string ports;  // to hop between, as "20000-30000,443"
    std::chrono::seconds hop_interval{0};
    std::string protocol;
    std::string up;  // bandwidths as written; the speeds in Mbit/s win over them
    std::string down;
    uint32_t up_speed = 0;
    uint32_t down_speed = 0;
    std::string auth;  // base64; wins over the next one
    std::string auth_text;
    std::string obfuscation;
    NodeTls tls;
    uint32_t stream_window = 0;  // bytes that may come in, as the next one
    uint32_t connection_window = 0;
    bool mtu_discovery = true;
    bool fast_open = false;
};

std::shared_ptr<const NodeOptions> read_hysteria_options(SectionReader& reader);

}  // namespace torvale
