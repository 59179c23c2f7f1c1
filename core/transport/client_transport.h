#pragma once

#include <memory>

#include "async/task_scope.h"
#include "options/node_transport.h"
#include "transport/node_server.h"

namespace torvale {

// What stands between a node's server and its protocol. One object for all streams of the node,
// which may share connections. For the main loop.
class ClientTransport {
  public:
    virtual ~ClientTransport() = default;

    virtual Task<Result<std::unique_ptr<Stream>>> open(DialContext context) = 0;

    // The network has changed: connections that are kept for further streams lead nowhere.
    virtual void reset() {}
};

// Connections that streams share live on in `scope`. Fails where this core lacks the transport, or
// its options are wrong.
Result<std::shared_ptr<ClientTransport>> make_client_transport(const NodeTransport& options,
                                                               NodeServer server, TaskScope scope);

}  // namespace torvale
