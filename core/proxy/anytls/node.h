#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "options/endpoint.h"
#include "options/node_tls.h"
#include "outbound/node_config.h"

namespace torvale {

// Zeros and empty texts are not given.
struct AnyTlsOptions : NodeOptions {
    Endpoint server;
    std::string password;
    NodeTls tls;  // always on
    std::chrono::seconds idle_check_interval{0};
    std::chrono::seconds idle_timeout{0};
    uint32_t min_idle_sessions = 0;
    std::string client_metadata;
    bool reuse = true;
};

std::shared_ptr<const NodeOptions> read_anytls_options(SectionReader& reader);

}  // namespace torvale
