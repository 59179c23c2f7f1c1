#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "ipc/connections.h"
#include "ipc/core.h"

// What tells that something is wrong with a connection that seemed fine.
namespace torvale {

enum class TunnelTrouble : uint8_t {
    Rejected,  // the node takes the credential no longer
    ClosedByNode,
    Lost,  // the core, or its hold on the computer's traffic
    NetworkChanged,
    Stalled,  // nothing comes back, or gets out
};

// What the core's newest log lines tell. A rejection outweighs what is closed because of it. A node
// that has vanished only shows in what can't be dialed through it: no byte is counted there.
std::optional<TunnelTrouble> read_log(const std::vector<ipc::LogEntry>& lines);

// Finds out from one sample a second when bytes leave and none come back for 15 of them, and tells
// it once, until some have come.
class StallDetector {
  public:
    bool add(const ipc::Traffic& sample) {
        if (sample.down > 0) silent_ = 0;
        if (sample.down > 0 || sample.up == 0 || silent_ == kMost) return false;
        return ++silent_ == kMost;
    }

  private:
    static constexpr int kMost = 15;

    int silent_ = 0;
};

}  // namespace torvale
