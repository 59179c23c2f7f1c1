#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "async/task_scope.h"
#include "net/stream.h"
#include "options/listener_transport.h"

namespace torvale {

// Serves one stream that a client has opened within its connection.
using ServeStream = std::function<Task<>(std::unique_ptr<Stream>)>;

// What TLS under these transports offers.
std::vector<std::string> alpn_of(const ListenerPaths& paths);

// Finds out which of the listener's transports a connection speaks and serves the streams in it,
// each in a task of `scope` where there may be many. Everybody else meets a web server without any
// pages.
Task<> serve_transports(std::unique_ptr<Stream> connection, ListenerPaths paths, TaskScope scope,
                        ServeStream serve);

}  // namespace torvale
