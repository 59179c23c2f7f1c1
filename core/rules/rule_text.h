#pragma once

#include <string>

#include "rules/rule_line.h"

namespace torvale {

// The payload of a rule as listings and logs show it.
std::string listing_payload(const RuleTerm& term);

}  // namespace torvale
