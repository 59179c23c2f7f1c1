#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "routing/profile.h"
#include "routing/rule.h"

namespace torvale {

// What a link to somebody's profile says of routing. All else in it is left alone, and whatever it
// sends to a proxy or group of its own goes through our nodes. Reading may take long.
struct Subscription {
    enum class SetFormat : uint8_t { Yaml, Text, Ors };

    // Where one of its rule sets is found.
    struct Source {
        std::string name;
        std::string url;
        RuleSetBehavior behavior = RuleSetBehavior::Classical;
        SetFormat format = SetFormat::Yaml;
    };

    std::vector<RouteRule> rules;  // the last, and no other, matches everything
    std::vector<Source> sources;   // of the sets that they name
    int64_t skipped = 0;           // lines that can't be used

    static constexpr size_t kLongest = 4 << 20;

    static Result<Subscription> read(std::string_view text);
};

constexpr std::array<std::string_view, 3> words(Subscription::SetFormat) {
    return {"yaml", "text", "ors"};
}

// A rule set as the core can read it.
struct ConvertedRuleSet {
    std::string content;
    RuleSetFormat format = RuleSetFormat::Text;
    int64_t skipped = 0;  // entries that can't be used

    // Fails when nothing can be used. May take long.
    static Result<ConvertedRuleSet> read(std::string bytes, RuleSetBehavior behavior,
                                         Subscription::SetFormat format);
};

}  // namespace torvale
