#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/value_range.h"

// What both ends of the xhttp transport put into requests and answers so that their lengths say
// nothing.
namespace torvale {

// Any number in the range, each as likely as the others.
uint64_t draw(ValueRange range);

// A text that is about this long as the method counts: "tokenish" ones look like a token and are
// counted as HTTP/2 packs them, all others are as many letters.
std::string padding_text(std::string_view method, size_t length);

// Whether a text of that method is as long as the range wants it.
bool is_padding(std::string_view method, std::string_view text, ValueRange length);

}  // namespace torvale
