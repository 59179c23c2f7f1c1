#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "options/warning.h"
#include "providers/provider_fetch.h"
#include "regex/pattern.h"
#include "yaml/value.h"

namespace torvale {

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

// Takes the mappings of a profile by name, and throws an `OptionError`.
std::vector<ProxyProviderConfig> read_proxy_providers(const YamlMapping& providers,
                                                      std::vector<ProfileWarning>& warnings);

}  // namespace torvale
