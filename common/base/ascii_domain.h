#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace torvale {

// A domain with letters of any script as the network knows it: "xn--bcher-kva.test". Absent: no
// domain can be called so.
std::optional<std::string> to_ascii_domain(std::string_view name);

}  // namespace torvale
