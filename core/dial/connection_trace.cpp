#include "dial/connection_trace.h"

namespace torvale {

void ConnectionTrace::mark(ConnectionPhase phase) {
    auto& reached = phases[size_t(phase)];
    if (!reached)
        reached = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - accepted);
}

}  // namespace torvale
