#pragma once

#include <memory>

#include "async/fd.h"
#include "async/task.h"
#include "base/error.h"
#include "platform/owned_fd.h"

namespace torvale {

// For those who ask rather than wait.
Result<OwnedFd> open_network_notices();
bool take_network_notices(int socket);  // whether there were any

// Hears from the kernel whenever interfaces, addresses, routes or rules change.
class NetworkNotices {
  public:
    static Result<std::unique_ptr<NetworkNotices>> open();

    // Returns after the next changes. Those that come together count as one.
    Task<> next();

  private:
    explicit NetworkNotices(OwnedFd socket) : socket_(socket.release()) {}

    Fd socket_;
};

}  // namespace torvale
