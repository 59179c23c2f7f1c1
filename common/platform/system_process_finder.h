#pragma once

#include <sys/types.h>

#include <atomic>

#include "platform/process_finder.h"

namespace torvale {

// Asks the kernel for the socket, and the process table for whoever holds it. Without rights over
// other users' processes, theirs are known by their user only.
class SystemProcessFinder final : public ProcessFinder {
  public:
    Task<std::shared_ptr<const ProcessInfo>> find(
        Network network, SocketAddress source, std::optional<SocketAddress> counterpart) override;

  private:
    // Whose socket was found last. Most connections come from few programs.
    std::shared_ptr<std::atomic<pid_t>> last_ = std::make_shared<std::atomic<pid_t>>(0);
};

}  // namespace torvale
