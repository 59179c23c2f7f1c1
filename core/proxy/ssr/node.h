#pragma once

#include <string>

#include "options/endpoint.h"
#include "outbound/node_config.h"

namespace torvale {

struct ShadowsocksROptions : NodeOptions {
    Endpoint server;
    std::string password;
    std::string cipher;
    std::string obfs;
    std::string obfs_param;
    std::string protocol;
    std::string protocol_param;
};

std::shared_ptr<const NodeOptions> read_ssr_options(SectionReader& reader);

}  // namespace torvale
