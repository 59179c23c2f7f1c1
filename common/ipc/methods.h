#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "ipc/method.h"

namespace torvale::ipc {

const Method* find_method(std::string_view name);

// The names that the hello lists.
std::vector<std::string> advertised_methods(bool with_mitm, bool with_debug);

}  // namespace torvale::ipc
