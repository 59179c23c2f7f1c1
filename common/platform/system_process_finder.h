#pragma once

#include <memory>

#include "async/sync.h"
#include "platform/process_finder.h"

namespace torvale {

// Asks the kernel for the socket, and the process table for whoever holds it. Without rights over
// other users' processes, theirs are known by their user only.
class SystemProcessFinder final : public ProcessFinder {
  public:
    SystemProcessFinder();

    Task<std::shared_ptr<const ProcessInfo>> find(
        Network network, SocketAddress source, std::optional<SocketAddress> counterpart) override;

  private:
    struct Search;
    class Places;

    const std::shared_ptr<Places> places_;
    std::shared_ptr<Search> next_;  // gathers questions
    bool is_searching_ = false;
    WaitList ended_;
};

}  // namespace torvale
