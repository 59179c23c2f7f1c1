#pragma once

#include <memory>
#include <string>
#include <vector>

#include "async/task_scope.h"
#include "base/error.h"
#include "net/stream.h"
#include "options/listener_transport.h"
#include "transport/server_stream.h"

namespace torvale {

class XhttpServer;
class XhttpSessionBook;

// What a listener takes its protocol over, for all of its connections.
struct ServerTransports {
    static Result<ServerTransports> make(const ListenerPaths& paths, const std::string& listener,
                                         XhttpSessionBook& sessions);

    bool are_none() const { return paths.are_empty(); }

    ListenerPaths paths;
    std::shared_ptr<XhttpServer> xhttp;  // null: it takes none
};

// What TLS under these transports offers.
std::vector<std::string> alpn_of(const ListenerPaths& paths);

// Finds out which of the listener's transports a connection speaks and serves the streams in it,
// each in a task of `scope` where there may be many. Everybody else meets a web server without any
// pages.
Task<> serve_transports(std::unique_ptr<Stream> connection, ServerTransports transports,
                        TaskScope scope, ServeStream serve);

}  // namespace torvale
