#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace torvale {

// The pattern in words that the libraries know, which refuse these or take them for something else:
//     [a-z-[aeiou]], [a-z--[aeiou]]   differences of classes, said by look-ahead:
//                                     (?:(?![aeiou])[a-z])
//     \u9999, \U00009999              characters by number: \x{9999}
//     [\w-.]                          a hyphen behind a kind of letters: [\w\-.]
std::string translate_pattern(std::string_view pattern);

// Of the class in brackets that the pattern begins with. Absent: it has no end.
std::optional<size_t> length_of_class(std::string_view pattern);

}  // namespace torvale
