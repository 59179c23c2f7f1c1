#include "base/setting_words.h"

#include "base/text.h"

namespace torvale {
namespace {

template <class Value>
std::optional<Value> find(std::string_view word) {
    const auto known = words(Value{});
    for (size_t i = 0; i < known.size(); ++i)
        if (equal_ignoring_case(known[i], word)) return static_cast<Value>(i);
    return {};
}

}  // namespace

std::optional<TunnelMode> parse_tunnel_mode(std::string_view word) {
    return find<TunnelMode>(word);
}
std::optional<FindProcessMode> parse_find_process_mode(std::string_view word) {
    return find<FindProcessMode>(word);
}
std::optional<LogLevel> parse_log_level(std::string_view word) {
    return find<LogLevel>(word);
}

}  // namespace torvale
