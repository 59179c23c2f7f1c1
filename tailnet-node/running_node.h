#pragma once

#include <functional>

#include "async/runtime.h"
#include "tailnet-node/node.h"

namespace torvale::tailnet {

// A node with the thread that it runs on. Usable from any thread of the host; the host hears
// nothing more of the node once this is gone.
class RunningNode {
  public:
    RunningNode(const Settings& settings, const http::Url& coordinator, const Identity& identity,
                const TsnetCallbacks& callbacks);

    Outbox& outbox() { return outbox_; }
    SharedRing* ring() const { return ring_.ring(); }
    void has_space() {
        loop_.post([this] { ring_.has_space(); });
    }
    void post(std::move_only_function<void(Node&)> function);

  private:
    Task<> live(TaskScope scope);

    const Host host_;
    Outbox outbox_;
    RingWriter ring_;
    Node::Parts parts_;
    Node* node_ = nullptr;  // on the loop alone
    Runtime runtime_{1};
    Loop& loop_;
};

}  // namespace torvale::tailnet
