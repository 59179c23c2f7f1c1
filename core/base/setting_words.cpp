#include "base/setting_words.h"

#include <span>

#include "base/text.h"

namespace torvale {
namespace {

// In the order of the enumerations.
constexpr std::string_view kTunnelModes[] = {"rule", "global", "direct"};
constexpr std::string_view kFindProcessModes[] = {"always", "strict", "off"};
constexpr std::string_view kLogLevels[] = {"debug", "info", "warning", "error", "silent"};

template <class Value>
std::optional<Value> find(std::span<const std::string_view> words, std::string_view word) {
    for (size_t i = 0; i < words.size(); ++i)
        if (equal_ignoring_case(words[i], word)) return static_cast<Value>(i);
    return {};
}

}  // namespace

std::optional<TunnelMode> parse_tunnel_mode(std::string_view word) {
    return find<TunnelMode>(kTunnelModes, word);
}
std::optional<FindProcessMode> parse_find_process_mode(std::string_view word) {
    return find<FindProcessMode>(kFindProcessModes, word);
}
std::optional<LogLevel> parse_log_level(std::string_view word) {
    return find<LogLevel>(kLogLevels, word);
}

std::string_view word_of(TunnelMode mode) {
    return kTunnelModes[static_cast<size_t>(mode)];
}
std::string_view word_of(FindProcessMode mode) {
    return kFindProcessModes[static_cast<size_t>(mode)];
}
std::string_view word_of(LogLevel level) {
    return kLogLevels[static_cast<size_t>(level)];
}

}  // namespace torvale
