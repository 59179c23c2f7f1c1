#pragma once

#include <string>

#include "options/endpoint.h"
#include "options/node_tls.h"
#include "outbound/node_config.h"

namespace torvale {

struct GostRelayOptions : NodeOptions {
    Endpoint server;
    NodeTls tls;
    bool forward = false;
    bool mux = false;
    std::string username;
    std::string password;
};

std::shared_ptr<const NodeOptions> read_gost_relay_options(SectionReader& reader);

}  // namespace torvale
