#pragma once

#include <cstdint>
#include <string>

#include "base/error.h"
#include "platform/owned_fd.h"

namespace torvale {

// A stream socket at a path, which this user's processes alone can reach. Its folder is made if
// it's missing, and refused if others may write there. Both sockets don't block.
Result<OwnedFd> listen_locally(const std::string& path);
Result<OwnedFd> connect_locally(const std::string& path);

// Listens on 127.0.0.1, where every user's processes can connect, at a port that was free. The
// socket doesn't block.
struct LoopbackListener {
    OwnedFd socket;
    uint16_t port = 0;

    static Result<LoopbackListener> open();
};

}  // namespace torvale
