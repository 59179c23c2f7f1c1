#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "options/endpoint.h"
#include "options/plugins.h"
#include "outbound/node_config.h"

namespace torvale {

struct SnellOptions : NodeOptions {
    Endpoint server;
    std::string psk;
    uint32_t version = 0;  // 0: the default
    bool reuse = false;
    std::string mode;  // of version 6 only, as the next one
    std::string user_key;

    // An empty mode of the first means nothing. TLS: hide behind another site's handshake.
    std::variant<SimpleObfs, NodeTls> obfuscation;
};

std::shared_ptr<const NodeOptions> read_snell_options(SectionReader& reader);

}  // namespace torvale
