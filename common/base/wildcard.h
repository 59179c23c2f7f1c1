#pragma once

#include <cstdint>
#include <string_view>

namespace torvale {

enum class TextCase : uint8_t { Exact, FoldText };

// Whether the whole text fits a pattern in which * stands for any run of bytes and ? for any one.
// FoldText takes the text's ASCII letters as lower case; the pattern always counts as written.
bool wildcard_match(std::string_view pattern, std::string_view text,
                    TextCase text_case = TextCase::Exact);

}  // namespace torvale
