#pragma once

#include <cstdint>
#include <string>

#include "options/endpoint.h"
#include "options/node_tls.h"
#include "options/udp_over_stream.h"
#include "outbound/node_config.h"

namespace torvale {

struct NaiveOptions : NodeOptions {
    Endpoint server;
    std::string username;
    std::string password;
    NodeTls tls;  // always on; its protocols and its hello are the client's own
    TextMap headers;
    bool quic = false;
    std::string quic_congestion_control;  // "bbr", "cubic", "reno" or empty
    uint32_t concurrency = 1;
    UdpOverStream udp_over_tcp;
    uint64_t stream_window = 0;  // bytes that may come in, as the next one; 0: the default
    uint64_t connection_window = 0;
};

std::shared_ptr<const NodeOptions> read_naive_options(SectionReader& reader);

}  // namespace torvale
