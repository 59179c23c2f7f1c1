#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "regex/pattern.h"

namespace torvale {

// One entry of a profile's `proxy-groups`. The names in it exist, and none leads back to it.
struct GroupConfig {
    enum class Kind : uint8_t { Select, UrlTest, Fallback, LoadBalance, Smart };
    enum class Strategy : uint8_t { ConsistentHashing, RoundRobin, StickySessions };

    std::string name;
    Kind kind = Kind::Select;
    std::vector<std::string> proxies;  // members in order
    std::vector<std::string> use;      // providers whose proxies join
    std::vector<std::pair<std::string, int32_t>> use_position;
    std::string empty_fallback = "COMPATIBLE";

    std::string filter;  // patterns between backticks, as the next one
    std::string exclude_filter;
    std::string exclude_type;
    std::vector<Pattern> filter_patterns;
    std::vector<Pattern> exclude_patterns;
    bool include_all_proxies = false;
    bool include_all_providers = false;

    std::optional<std::string> url;  // of the health check
    uint32_t interval = 0;           // seconds
    bool has_own_interval = false;
    uint32_t timeout = 0;  // milliseconds; 0: the default
    uint32_t max_failed_times = 0;
    std::string expected_status = "*";
    bool lazy = false;

    std::string default_selected;                            // of Select
    uint16_t tolerance = 0;                                  // of UrlTest and Smart, milliseconds
    Strategy strategy = Strategy::ConsistentHashing;         // of LoadBalance, as the next one
    std::string hash_key;                                    // empty or "in-user"
    std::vector<std::pair<std::string, double>> priorities;  // of Smart: pattern and factor

    bool disable_udp = false;
    bool hidden = false;
    std::string icon;
    bool is_synthesized = false;  // GLOBAL, where the profile has none
    bool is_refused = false;      // no member of it can be used
};

// Whether a way through the group carries UDP, if the group has a say. The outermost one decides.
inline std::optional<bool> carries_udp(const GroupConfig& group) {
    if (group.disable_udp) return false;
    if (group.kind == GroupConfig::Kind::LoadBalance) return true;
    return {};
}

}  // namespace torvale
