#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "connect/core_profile.h"
#include "json/json.h"
#include "json/value.h"
#include "platform/home.h"
#include "routing/rule.h"

namespace torvale {

enum class RuleSetBehavior : uint8_t { Domain, IpCidr, Classical };
constexpr std::array<std::string_view, 3> words(RuleSetBehavior) {
    return {"domain", "ipcidr", "classical"};
}
enum class RuleSetFormat : uint8_t { Ors, Text };  // the core's compact one, or a line an entry
constexpr std::array<std::string_view, 2> words(RuleSetFormat) {
    return {"ors", "text"};
}

// Many sites or networks in a file of their own, for one rule. Files are named by their content.
struct RuleSetFile {
    std::string name;  // in the rules
    RuleSetBehavior behavior = RuleSetBehavior::Domain;
    RuleSetFormat format = RuleSetFormat::Text;
    std::string sha256;  // of the content, in hexadecimal digits
    bool is_preset = false;

    static constexpr size_t kLongest = 8 << 20;

    std::string path() const;  // in the home, which the core shares
    bool is_valid() const;
    bool is_in(const Home& home) const;  // as it was when it was named; blocks
    bool operator==(const RuleSetFile&) const = default;

    void describe(json::Record& record) {
        record("name", name);
        record("behavior", behavior);
        record("format", format);
        record("sha256", sha256);
        record.unless_empty("preset", is_preset);
    }
};

enum class RoutingKind : uint8_t { AllProxy, Preset, Subscription, Custom };
constexpr std::array<std::string_view, 4> words(RoutingKind) {
    return {"allProxy", "builtIn", "subscription", "custom"};
}

// A site, or a network, as the user typed it.
struct RoutingEntry {
    std::string value;
    RouteAction action = RouteAction::Direct;

    bool operator==(const RoutingEntry&) const = default;

    void describe(json::Record& record) {
        record("value", value);
        record("action", action);
    }
};

// One way to lead the computer's traffic, of which the user chooses one.
struct RoutingProfile {
    std::string id;
    RoutingKind kind = RoutingKind::AllProxy;
    std::string name;              // that the user gave it
    std::string name_zh, name_en;  // of a preset
    std::string url;               // of a subscription
    std::vector<RouteRule>
        rules;  // the last, and no other, matches everything; none in custom ones
    std::vector<RuleSetFile> rule_sets;
    int64_t skipped = 0;                // entries of a subscription that can't be used
    std::string updated_at;             // of a user's own one; empty: unknown
    std::vector<RoutingEntry> entries;  // of a custom one
    RouteAction default_action = RouteAction::Proxy;  // for what none of them matches

    bool is_users_own() const {
        return kind == RoutingKind::Subscription || kind == RoutingKind::Custom;
    }
    std::vector<RouteRule> effective_rules() const;

    // Whether its rules end as they must and name only files that it has.
    bool is_valid() const;

    bool operator==(const RoutingProfile&) const = default;

    void describe(json::Record& record) {
        record("id", id);
        record("kind", kind);
        record.unless_empty("name", name);
        record.unless_empty("name_zh", name_zh);
        record.unless_empty("name_en", name_en);
        record.unless_empty("url", url);
        record.unless_empty("rules", rules);
        record.unless_empty("rule_sets", rule_sets);
        record.unless_empty("skipped", skipped);
        record.unless_empty("updated_at", updated_at);
        record.unless_empty("entries", entries);
        record.or_default("default_action", default_action);
    }
};
using RoutingProfiles = std::vector<std::shared_ptr<const RoutingProfile>>;

inline const std::string kAllProxyId = "all";

// In the words of the core's profile. Nothing when one of its files isn't there, or isn't what it
// was. Blocks.
std::optional<Routing> write_routing(const RoutingProfile& profile, const Home& home);

std::string sha256_of(std::string_view bytes);

// The service's presets. What can't be used is left out.
struct RoutingPresets {
    RoutingProfiles profiles;
    std::map<std::string, std::string> urls;  // of the rule sets' files, by their digests

    static RoutingPresets read(const json::Value& answer);

    // What the program brings along, for the time before the service has answered.
    static RoutingPresets bundled();
};

}  // namespace torvale
