#pragma once

#include <cstdint>

namespace torvale {

// What the entries of a rule set are.
enum class RuleSetBehavior : uint8_t { Domain, IpCidr, Classical };

// How they are written. Ors is the compact form.
enum class RuleSetFormat : uint8_t { Yaml, Text, Ors, DomainSet };

}  // namespace torvale
