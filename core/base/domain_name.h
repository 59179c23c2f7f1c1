#pragma once

#include <string>
#include <string_view>

namespace torvale {

// The form in which names are compared: lower case, without trailing dots.
std::string normalize_domain_name(std::string_view name);

// Whether the name can stand for a host: labels of letters, digits, hyphens and underscores, not
// all of them numbers. It may end in a dot.
bool is_host_name(std::string_view name);

}  // namespace torvale
