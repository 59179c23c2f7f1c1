#pragma once

#include <string_view>

namespace torvale {

// The certificate authorities that browsers trust, as PEM: for machines that have no such list.
std::string_view public_roots();

}  // namespace torvale
