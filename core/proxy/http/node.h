#pragma once

#include <string>

#include "options/endpoint.h"
#include "options/node_tls.h"
#include "outbound/node_config.h"

namespace torvale {

struct HttpOptions : NodeOptions {
    Endpoint server;
    NodeTls tls;
    std::string username;  // no login unless both are given
    std::string password;
    TextMap headers;  // as written: they may hold anything
};

std::shared_ptr<const NodeOptions> read_http_options(SectionReader& reader);

}  // namespace torvale
