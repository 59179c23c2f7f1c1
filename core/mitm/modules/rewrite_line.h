#pragma once

#include <cstdint>
#include <string_view>

#include "mitm/modules/builder.h"

namespace torvale::mitm {

// "PATTERN TYPE VALUE ...", as in "^/a response-header-add X-A 1".
Taken<> read_rewrite_line(ModuleBuilder& module, std::string_view line, uint32_t number);

}  // namespace torvale::mitm
