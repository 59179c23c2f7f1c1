#pragma once

#include <string_view>

namespace torvale::http {

// What a file holds, by its name; empty when that tells nothing.
std::string_view media_type_of_name(std::string_view path);

}  // namespace torvale::http
