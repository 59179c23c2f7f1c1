#pragma once

#include <memory>

#include "dial/dial.h"
#include "http/http3.h"
#include "proxy/masque/settings.h"
#include "tls/connector.h"
#include "vpn/session.h"

namespace torvale::masque {

// What a node's sessions are opened with.
struct Node {
    std::shared_ptr<const VpnSettings> settings;
    std::shared_ptr<TlsConnectors> tls;
    NodeDialSettings dial;
    TaskScope scope;
};

// Both ask the node's server for a tunnel. Over HTTP/2 packets go behind one another in a stream,
// over HTTP/3 each is a datagram.
Task<Result<std::shared_ptr<PacketCarrier>>> open_over_http2(std::shared_ptr<const Node> node,
                                                             DialContext context);

struct DatagramTunnel {
    std::shared_ptr<PacketCarrier> carrier;
    size_t longest_packet;  // as long as the way stays what it is
};
Task<Result<DatagramTunnel>> open_over_http3(std::shared_ptr<const Node> node, DialContext context);

// A connection for requests to the server.
Task<Result<std::shared_ptr<http::Http3Client>>> connect_http3(std::shared_ptr<const Node> node,
                                                               DialContext context,
                                                               bool has_datagrams);

// Why the server gives no tunnel, if it doesn't.
Result<> check_answer(uint16_t status);

}  // namespace torvale::masque
