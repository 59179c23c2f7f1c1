#pragma once

#include <memory>

#include "async/fd.h"
#include "async/task.h"
#include "base/error.h"

namespace torvale {

// Hears from the kernel whenever interfaces, addresses, routes or rules change.
class NetworkNotices {
  public:
    static Result<std::unique_ptr<NetworkNotices>> open();

    // Returns after the next changes. Those that come together count as one.
    Task<> next();

  private:
    explicit NetworkNotices(int socket) : socket_(socket) {}

    Fd socket_;
};

}  // namespace torvale
