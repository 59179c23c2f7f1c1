#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace torvale {

// An item of a flow collection may begin with ":" or "?", as in [0.0.0.0/0, ::/0], but the library
// takes that for an indicator and refuses the text. This gives it with such items in quotes;
// absent: it has none.
std::optional<std::string> quote_flow_items(std::string_view text);

}  // namespace torvale
