#pragma once

#include <memory>
#include <string>

#include "async/task.h"
#include "base/error.h"
#include "net/tcp_stream.h"
#include "rpc/api.h"

namespace torvale::rpc {

// Opens the link that the GUI waits for, at an address as ipc/endpoint.h reads it.
Task<Result<std::unique_ptr<TcpStream>>> dial_gui(std::string endpoint);

// Both sides prove that they know the session token.
Task<Result<>> authenticate(Stream* link, std::string token);

// Serves a client until its link ends. Dropping it ends all calls of the client.
Task<> serve(std::unique_ptr<TcpStream> link, std::shared_ptr<Api> api);

}  // namespace torvale::rpc
