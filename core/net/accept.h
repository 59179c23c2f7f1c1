#pragma once

#include <functional>
#include <memory>

#include "async/task.h"
#include "net/tcp_listener.h"

namespace torvale {

// Accepts connections until it is dropped. When the system can't give any more, it is asked again
// ever later, and the log tells once a minute.
Task<> accept_from(std::shared_ptr<TcpListener> listener,
                   std::function<void(std::unique_ptr<TcpStream>)> take);

}  // namespace torvale
