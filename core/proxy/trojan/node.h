#pragma once

#include <optional>
#include <string>

#include "options/node_transport.h"
#include "outbound/node_config.h"
#include "proxy/trojan/cipher.h"

namespace torvale {

struct TrojanOptions : NodeOptions {
    Endpoint server;
    std::string password;
    NodeTls tls;  // always on
    NodeTransport transport;
    std::optional<TrojanCipher> cipher;
};

std::shared_ptr<const NodeOptions> read_trojan_options(SectionReader& reader);

}  // namespace torvale
