#pragma once

#include <string>
#include <string_view>

namespace torvale {

// The form in which names are compared: lower case, without trailing dots.
std::string normalize_domain_name(std::string_view name);

bool is_same_domain_name(std::string_view a, std::string_view b);

}  // namespace torvale
