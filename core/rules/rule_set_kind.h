#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "base/words.h"

namespace torvale {

// What the entries of a rule set are.
enum class RuleSetBehavior : uint8_t { Domain, IpCidr, Classical };
constexpr std::array<std::string_view, 3> words(RuleSetBehavior) {
    return {"domain", "ipcidr", "classical"};
}

// How they are written. Ors is the compact form.
enum class RuleSetFormat : uint8_t { Yaml, Text, Ors, DomainSet };
constexpr std::array<std::string_view, 4> words(RuleSetFormat) {
    return {"yaml", "text", "ors", "domain-set"};
}

}  // namespace torvale
