#include "connect/tunnel_signs.h"

namespace torvale {

// The lines begin with these words; elsewhere in one they could be a stranger's.
std::optional<TunnelTrouble> read_log(const std::vector<ipc::LogEntry>& lines) {
    std::optional<TunnelTrouble> trouble;
    for (const ipc::LogEntry& line : lines) {
        if (line.text.starts_with("[Hysteria2] authentication rejected"))
            return TunnelTrouble::Rejected;
        if (line.text.starts_with("[Hysteria2] connection closed by the node"))
            trouble = TunnelTrouble::ClosedByNode;
    }
    return trouble;
}

}  // namespace torvale
