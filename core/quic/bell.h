#pragma once

#include <utility>

#include "async/sync.h"

namespace torvale::quic {

// Tells whoever writes a connection's packets that there may be something to send.
class Bell {
  public:
    void ring() {
        has_rung_ = true;
        listening_.wake_all();
    }
    bool take_ring() { return std::exchange(has_rung_, false); }
    WaitList* listening() { return &listening_; }

  private:
    bool has_rung_ = false;
    WaitList listening_;
};

}  // namespace torvale::quic
