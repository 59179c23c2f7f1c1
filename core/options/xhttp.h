#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "options/endpoint.h"
#include "options/node_tls.h"
#include "options/xhttp_form.h"

namespace torvale {

// How long connections serve further requests. Texts are numbers or ranges such as "16-32"; empty
// ones are not given.
struct XhttpReuse {
    std::string max_concurrency;
    std::string max_connections;
    std::string max_uses;  // of a connection
    std::string max_requests;
    std::string max_seconds;
    uint32_t keep_alive_period = 0;
};

struct XhttpTarget {
    std::string host;
    std::string path;
    TextMap headers;
    std::optional<XhttpReuse> reuse;
};

// The way of the answers, where it is another one. What the profile leaves out is as on the way of
// the requests.
struct XhttpDownload {
    Endpoint server;
    NodeTls tls;
    XhttpTarget target;
};

// Options of the xhttp transport. Nearly all stay texts, which the transport reads for clients and
// servers alike.
struct XhttpSettings {
    XhttpTarget target;
    std::string mode;
    bool no_grpc_header = false;
    std::string padding_bytes;
    XhttpForm form;
    std::string session_table;
    std::string session_length;
    std::string uplink_chunk_size;
    std::string max_post_bytes;
    std::string min_post_interval;                  // milliseconds
    std::shared_ptr<const XhttpDownload> download;  // null: as the requests
};

// Reads the block `xhttp-opts` of a node that has this server and TLS.
XhttpSettings read_xhttp(SectionReader& reader, const Endpoint& server, const NodeTls& tls);

}  // namespace torvale
