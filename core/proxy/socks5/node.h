#pragma once

#include <string>

#include "options/endpoint.h"
#include "options/node_tls.h"
#include "outbound/node_config.h"

namespace torvale {

struct Socks5Options : NodeOptions {
    Endpoint server;
    NodeTls tls;
    std::string username;  // empty: no login
    std::string password;
};

std::shared_ptr<const NodeOptions> read_socks5_options(SectionReader& reader);

}  // namespace torvale
