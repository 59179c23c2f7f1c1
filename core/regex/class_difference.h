#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace torvale {

// The pattern with every difference of classes said by look-ahead: [a-z-[aeiou]] and [a-z--[aeiou]]
// become (?:(?![aeiou])[a-z]). Neither library reads them, and both take them for something else.
std::string expand_class_differences(std::string_view pattern);

// Of the class in brackets that the pattern begins with. Absent: it has no end.
std::optional<size_t> length_of_class(std::string_view pattern);

}  // namespace torvale
