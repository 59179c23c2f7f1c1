/*
 * Recognizes troubles by how the core's log lines begin.
 */
#include "connect/tunnel_signs.h"

#include <algorithm>
#include <string>
#include <utility>

#include "connect/core_profile.h"
#include "ipc/log_signs.h"

namespace torvale {
namespace {

// What stands further up outweighs the rest.
const std::pair<std::string, TunnelTrouble> kSigns[] = {
    {std::string(ipc::kNodeRejects), TunnelTrouble::Rejected},
    {std::string(ipc::kNodeCloses), TunnelTrouble::ClosedByNode},
    {std::string(ipc::kDialFails) + kNodeName + " ", TunnelTrouble::Stalled},
};

}  // namespace

std::optional<TunnelTrouble> read_log(const std::vector<ipc::LogEntry>& lines) {
    // The table is the outer loop, so rank decides and not the order of the lines: a rejection in
    // the last line still outweighs a closed connection in the first.
    for (const auto& [words, trouble] : kSigns)
        if (std::ranges::any_of(lines, [&](auto& line) { return line.text.starts_with(words); }))
            return trouble;
    return {};
}

}  // namespace torvale
