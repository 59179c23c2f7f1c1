#pragma once

#include <cstdint>
#include <string_view>

#include "mitm/modules/builder.h"

namespace torvale::mitm {

// A script in the profile's own form. `written` is the line without values in place of arguments.
Taken<> read_script_line(ModuleBuilder& module, std::string_view line, std::string_view written,
                         uint32_t number);

bool declares_script(std::string_view line);

}  // namespace torvale::mitm
