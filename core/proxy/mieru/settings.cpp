#include "proxy/mieru/settings.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "base/number.h"
#include "base/text.h"

namespace torvale::mieru {
namespace {

std::unexpected<Error> invalid(std::string_view why) {
    return fail(ErrorKind::InvalidInput, fmt::format("mieru: {}", why));
}

Result<std::pair<uint16_t, uint16_t>> read_ports(const MieruOptions& options) {
    const uint16_t port = options.server.port;
    const std::string& range = options.port_range;
    if (port != 0 && !range.empty())
        return invalid("port and port-range cannot be set at the same time");
    if (port != 0) return std::pair(port, port);
    if (range.empty()) return invalid("either port or port-range must be set");
    const auto ends = split_once(range, "-");
    const auto bound = [](std::string_view text) -> std::optional<int64_t> {
        return text.starts_with('-') ? std::nullopt : parse_number<int64_t>(text);
    };
    const auto first = ends ? bound(ends->first) : std::nullopt;
    const auto last = ends ? bound(ends->second) : std::nullopt;
    if (!first || !last) return invalid("invalid port-range format");
    for (const auto& [name, end] : {std::pair("begin", *first), std::pair("end", *last)})
        if (end < 1 || end > UINT16_MAX)
            return invalid(fmt::format("{} port must be between 1 and 65535", name));
    if (*first > *last) return invalid("begin port must be less than or equal to end port");
    return std::pair(uint16_t(*first), uint16_t(*last));
}

Result<> check_login(const MieruOptions& options) {
    constexpr size_t kMost = 64;
    if (options.username.empty()) return invalid("username is empty");
    if (options.password.empty()) return invalid("password is empty");
    if (options.username.size() > kMost) return invalid("user name exceeds 64 bytes");
    if (options.password.size() > kMost) return invalid("user password exceeds 64 bytes");
    return {};
}

// The place of a word in its list, where some mean the same.
template <class Meaning, size_t kCount>
std::optional<Meaning> meaning_of(const std::string& word,
                                  const std::pair<std::string_view, Meaning> (&words)[kCount]) {
    const auto found =
        std::ranges::find(words, word, [](const auto& entry) { return entry.first; });
    return found == std::end(words) ? std::nullopt : std::optional(found->second);
}

}  // namespace

Result<NodeSettings> NodeSettings::read(const MieruOptions& options) {
    constexpr std::pair<std::string_view, unsigned> kLevels[] = {
        {"", 1},
        {"MULTIPLEXING_DEFAULT", 1},
        {"MULTIPLEXING_OFF", 0},
        {"MULTIPLEXING_LOW", 1},
        {"MULTIPLEXING_MIDDLE", 2},
        {"MULTIPLEXING_HIGH", 3},
    };
    constexpr std::pair<std::string_view, bool> kHandshakes[] = {
        {"", true},
        {"HANDSHAKE_DEFAULT", true},
        {"HANDSHAKE_STANDARD", true},
        {"HANDSHAKE_NO_WAIT", false},
    };
    if (options.server.server.empty()) return invalid("server is empty");
    const auto [first_port, last_port] = TRY(read_ports(options));
    if (!is_one_of(options.transport, {"TCP", "UDP"}))
        return invalid("transport must be TCP or UDP");
    TRY(check_login(options));
    const auto multiplexing = meaning_of(options.multiplexing, kLevels);
    if (!multiplexing) return invalid("invalid multiplexing level: " + options.multiplexing);
    const auto waits = meaning_of(options.handshake_mode, kHandshakes);
    if (!waits) return invalid("invalid handshake mode: " + options.handshake_mode);
    auto pattern = TrafficPattern::read(options.traffic_pattern);
    if (!pattern)
        return invalid(fmt::format("failed to decode traffic pattern {}: {}",
                                   options.traffic_pattern, pattern.error().text()));
    return NodeSettings{first_port,
                        last_port,
                        options.transport == "TCP" ? Network::Tcp : Network::Udp,
                        UserKey(options.username, options.password),
                        *multiplexing,
                        *waits,
                        std::make_shared<const TrafficPattern>(std::move(*pattern))};
}

}  // namespace torvale::mieru
