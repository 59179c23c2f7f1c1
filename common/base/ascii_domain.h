#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace torvale {

// A domain with letters of any script as the network knows it: "xn--bcher-kva.test". Absent: no
// domain can be called so.
std::optional<std::string> to_ascii_domain(std::string_view name);

// The same for each label of a text that may be more than a name, such as a pattern or one with a
// port. What can't be called so stays as it is.
std::string to_ascii_labels(std::string_view text);

// The name as people write it. Labels that stand for nothing else stay as they are.
std::string to_unicode_domain(std::string_view name);

}  // namespace torvale
