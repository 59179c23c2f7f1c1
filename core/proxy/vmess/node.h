#pragma once

#include <cstdint>
#include <string>

#include "crypto/uuid.h"
#include "options/node_transport.h"
#include "outbound/node_config.h"

namespace torvale {

struct VmessOptions : NodeOptions {
    enum class Datagrams : uint8_t { Plain, PacketAddress, Xudp };

    Endpoint server;
    Uuid user;
    std::string cipher;
    NodeTls tls;
    NodeTransport transport;
    Datagrams datagrams = Datagrams::Plain;
    uint32_t alter_id = 0;  // any but 0: log in the old way
    bool global_padding = false;
    bool authenticated_length = false;
};

std::shared_ptr<const NodeOptions> read_vmess_options(SectionReader& reader);

}  // namespace torvale
