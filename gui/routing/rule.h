#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "json/json.h"

namespace torvale {

enum class RouteAction : uint8_t { Proxy, Direct, Reject };
constexpr std::array<std::string_view, 3> words(RouteAction) {
    return {"PROXY", "DIRECT", "REJECT"};
}

enum class RouteRuleType : uint8_t {
    Domain,
    DomainSuffix,
    DomainKeyword,
    IpCidr,
    IpCidr6,
    RuleSet,
    Match,
};
constexpr std::array<std::string_view, 7> words(RouteRuleType) {
    return {"DOMAIN",   "DOMAIN-SUFFIX", "DOMAIN-KEYWORD", "IP-CIDR",
            "IP-CIDR6", "RULE-SET",      "MATCH"};
}

// Where some of the traffic goes: a line of a routing profile. Its value fits its type.
struct RouteRule {
    RouteRuleType type = RouteRuleType::Match;
    std::string value;  // empty for Match
    RouteAction action = RouteAction::Proxy;

    static bool accepts(RouteRuleType type, std::string_view value);

    // As `line` writes it. Networks must say that names aren't resolved for them.
    static std::optional<RouteRule> parse(std::string_view line);

    // What the user means by a site, a network or "keyword:part"; nothing: it's none of them.
    static std::optional<RouteRule> of_entry(std::string_view entry, RouteAction action);

    // `proxy` is the name of what takes the proxied traffic.
    std::string line(std::string_view proxy, bool is_set_of_networks = false) const;

    bool operator==(const RouteRule&) const = default;
};

// In files and in the service's answers: "DOMAIN-SUFFIX,example.com,PROXY".
void read_json(json::Reader& reader, RouteRule& rule);
void write_json(json::Writer& writer, const RouteRule& rule);

// What stands between the commas of a rule's line, at least one part.
std::vector<std::string_view> parts_of(std::string_view line);

// A site as rules name it; "*" and "+" stand for any part of it.
bool is_site_name(std::string_view text);

}  // namespace torvale
