#pragma once

#include <memory>

#include "transport/client_transport.h"

namespace torvale {

// Carries each stream as a gRPC call. The calls share connections as far as the settings want it.
std::shared_ptr<ClientTransport> make_grpc_client(const GrpcSettings& settings, NodeServer server,
                                                  TaskScope scope);

// Where a service takes the calls.
std::string grpc_path(std::string_view service);

}  // namespace torvale
