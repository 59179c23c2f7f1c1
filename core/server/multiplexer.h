#pragma once

#include <memory>

#include "server/client_request.h"

namespace torvale {

// Serves a client that has asked for many streams in one, until that ends. Each of them is a
// request of its own, as if the client had connected for it alone.
Task<> serve_multiplexed(ClientRequest request, PeerAddresses client,
                         std::shared_ptr<const ServerContext> context);

}  // namespace torvale
