#pragma once

#include <string>

#include "rules/rule_line.h"

namespace torvale {

// The payload of a rule as listings and logs show it.
std::string listing_payload(const RuleTerm& term);

// A name beyond ASCII as it was written, while the payload is what it is compared with. Else empty.
std::string_view written_name(const RuleLine& line);

}  // namespace torvale
