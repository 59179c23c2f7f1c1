#pragma once

#include <memory>
#include <string>

#include "base/address.h"
#include "dial/dial.h"
#include "tls/connector.h"

namespace torvale {

// A node's server, and how connections to it begin: over a socket, which may lead through another
// node, and TLS if the node wants it.
struct NodeServer {
    NodeDialSettings dial;
    Address address;
    std::string name;                   // by which its TLS settings call it; empty: by none
    std::shared_ptr<TlsConnector> tls;  // null: the next protocol begins on the socket itself
};

Task<Result<std::unique_ptr<Stream>>> connect_to(NodeServer server, DialContext context);

}  // namespace torvale
