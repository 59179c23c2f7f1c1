#pragma once

#include <string>

#include "options/endpoint.h"
#include "outbound/node_config.h"

namespace torvale {

struct MieruOptions : NodeOptions {
    Endpoint server;
    std::string port_range;  // "2000-3000", in place of the port
    std::string transport;
    std::string username;
    std::string password;
    std::string multiplexing;
    std::string handshake_mode;
    std::string traffic_pattern;
};

std::shared_ptr<const NodeOptions> read_mieru_options(SectionReader& reader);

}  // namespace torvale
