#pragma once

#include <string>

#include "base/error.h"
#include "platform/owned_fd.h"

namespace torvale {

// A stream socket at a path, which this user's processes alone can reach. Its folder is made if
// it's missing, and refused if others may write there. Both sockets don't block.
Result<OwnedFd> listen_locally(const std::string& path);
Result<OwnedFd> connect_locally(const std::string& path);

}  // namespace torvale
