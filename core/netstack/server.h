#pragma once

#include "async/sync.h"
#include "async/task.h"
#include "netstack/netstack.h"

namespace torvale::netstack {

// Serves a stack of this loop whenever its sockets or timers need it. Call
// `notify` from `Host::has_work`, after a burst of packets, and when the link
// has room again.
class Server {
  public:
    explicit Server(Netstack& stack) : stack_(stack) {}

    void notify();
    Task<> run();  // never ends: drop it

  private:
    Task<> wait_for_work();

    Netstack& stack_;
    WaitList work_;
    bool has_work_ = false;
};

}  // namespace torvale::netstack
