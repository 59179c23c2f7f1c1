#pragma once

#include <string>

#include "options/node_transport.h"
#include "options/simple_obfs.h"

// What nodes put before their protocol to look like something else.
namespace torvale {

struct WebSocketPlugin {
    std::string mode;
    std::string host;
    NodeTls tls;
    WebSocketSettings web_socket;
    bool mux = false;
    bool is_gost = false;
};

WebSocketPlugin read_web_socket_plugin(SectionReader& reader, bool is_gost);

// A handshake with another site, which alone speaks TLS. The TLS that these give has the site as
// its server name and lacks the browser's hello.
NodeTls read_shadow_tls_plugin(SectionReader& reader);
NodeTls read_jls_plugin(SectionReader& reader);

}  // namespace torvale
