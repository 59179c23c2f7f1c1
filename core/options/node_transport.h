#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "options/xhttp.h"

// The stream transports that a node can put between TLS and its protocol, as its entry says. Zeros
// and empty texts are not given.
namespace torvale {

struct PlainTransport {};

struct WebSocketSettings {
    std::string path;
    TextMap headers;
    uint32_t max_early_data = 0;  // bytes that go along in the request
    std::string early_data_header;
    bool raw_upgrade = false;  // an HTTP upgrade, then no frames
    bool raw_upgrade_fast_open = false;

    // Where no TLS hides the request: one without a host names any content network, and one without
    // a user agent any browser.
    bool borrows_looks = false;
};

struct GrpcSettings {
    std::string service_name;
    std::string user_agent;
    uint32_t ping_interval = 0;  // seconds
    uint32_t max_connections = 0;
    uint32_t min_streams = 0;
    uint32_t max_streams = 0;
};

struct H2Settings {
    std::vector<std::string> hosts;
    std::string path;
};

// The head of an HTTP/1 request before everything else.
struct HttpHeadSettings {
    std::string method;
    std::vector<std::string> paths;
    TextListMap headers;
};

using NodeTransport = std::variant<PlainTransport, WebSocketSettings, GrpcSettings, H2Settings,
                                   HttpHeadSettings, XhttpSettings>;

// Reads the key `network` and the block that it chooses, of a node that has this server and TLS.
NodeTransport read_transport(SectionReader& reader, const Endpoint& server, const NodeTls& tls);

}  // namespace torvale
