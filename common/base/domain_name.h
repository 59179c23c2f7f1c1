#pragma once

#include <string>
#include <string_view>

namespace torvale {

// The form in which names are compared: lower case, in ASCII, without trailing dots.
std::string normalize_domain_name(std::string_view name);

// Whether the name is this one or lies below it. Both have the form above.
bool is_in_domain(std::string_view name, std::string_view domain);

// Whether the name can stand for a host: labels of letters, digits, hyphens and underscores, not
// all of them numbers. It may end in a dot.
bool is_host_name(std::string_view name);

}  // namespace torvale
