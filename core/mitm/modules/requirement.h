#pragma once

#include <optional>
#include <string_view>

#include "ipc/mitm_modules.h"

namespace torvale::mitm {

// What a module asks of its host, such as "CORE_VERSION >= 6000000 AND LANGUAGE CONTAINS 'en'".
// Absent: it holds.
std::optional<ipc::MitmOffReason> test_requirement(std::string_view text,
                                                   std::string_view language);

}  // namespace torvale::mitm
