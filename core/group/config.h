#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "options/provider_fetch.h"
#include "regex/pattern.h"
#include "yaml/value.h"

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

struct ProviderHealthCheck {
    bool enable = false;
    std::optional<std::string> url;
    uint32_t interval = 0;  // seconds
    uint32_t timeout = 0;   // milliseconds; 0: the default
    bool lazy = true;
    std::string expected_status;
};

struct ProxyNameRule {
    Pattern pattern;
    std::string target;
};

// What a provider sets in each of its proxies, where it is given.
struct ProviderOverride {
    std::optional<bool> tfo;
    std::optional<bool> mptcp;
    std::optional<bool> udp;
    std::optional<bool> udp_over_tcp;
    std::optional<bool> skip_cert_verify;
    std::optional<std::string> up;
    std::optional<std::string> down;
    std::optional<std::string> dialer_proxy;
    std::optional<std::string> name_cert_verify;
    std::optional<std::string> interface_name;
    std::optional<std::string> ip_version;
    std::optional<int64_t> routing_mark;
    std::optional<std::string> additional_prefix;
    std::optional<std::string> additional_suffix;
    std::vector<ProxyNameRule> proxy_names;
};

// One entry of a profile's `proxy-providers`.
struct ProxyProviderConfig {
    struct Inline {
        YamlSequence proxies;  // mappings
    };
    struct File {
        std::string path;
    };

    std::string name;
    std::variant<Inline, File, ProviderFetch> source;
    uint32_t interval = 0;  // seconds; 0: no updates
    ProviderHealthCheck health_check;

    std::string filter;
    std::vector<Pattern> filter_patterns;  // one that matches everything when there is no filter
    std::vector<Pattern> exclude_patterns;
    std::string exclude_type;
    std::string dialer_proxy;
    ProviderOverride override;
    std::string age_secret_key;  // opens an encrypted file
    YamlMapping raw;             // as written
};

}  // namespace torvale
