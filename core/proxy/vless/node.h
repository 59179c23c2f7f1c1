#pragma once

#include <cstdint>
#include <string>

#include "crypto/uuid.h"
#include "options/node_transport.h"
#include "outbound/node_config.h"

namespace torvale {

struct VlessOptions : NodeOptions {
    enum class Datagrams : uint8_t { PacketAddress, Xudp };

    Endpoint server;
    Uuid user;
    NodeTls tls;
    NodeTransport transport;
    Datagrams datagrams = Datagrams::Xudp;
    std::string flow;
    std::string encryption;  // empty or "none": there is none
};

std::shared_ptr<const NodeOptions> read_vless_options(SectionReader& reader);

}  // namespace torvale
