#include "connect/tunnel_signs.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace torvale {
namespace {

// The lines begin with these words; elsewhere in one they could be a stranger's. What stands
// further up outweighs the rest.
constexpr std::pair<std::string_view, TunnelTrouble> kSigns[] = {
    {"[Hysteria2] authentication rejected", TunnelTrouble::Rejected},
    {"[Hysteria2] connection closed by the node", TunnelTrouble::ClosedByNode},
    {"[TCP] dial quillmont ", TunnelTrouble::Stalled},  // which has failed
};

}  // namespace

std::optional<TunnelTrouble> read_log(const std::vector<ipc::LogEntry>& lines) {
    for (const auto& [words, trouble] : kSigns)
        if (std::ranges::any_of(lines, [&](auto& line) { return line.text.starts_with(words); }))
            return trouble;
    return {};
}

}  // namespace torvale
