#pragma once

#include <memory>

#include "async/task.h"
#include "net/stream.h"
#include "netstack/netstack.h"

namespace torvale::netstack {

// A connection of a stack as a stream. It lives on the loop that serves the
// stack.
std::unique_ptr<Stream> make_stream(TcpSocket socket);

// The same for a connection that was opened here, once its handshake is over.
Task<Result<std::unique_ptr<Stream>>> connect(TcpSocket socket);

}  // namespace torvale::netstack
