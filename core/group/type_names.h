#pragma once

#include <string_view>

#include "group/config.h"
#include "outbound/entry.h"

namespace torvale {

// As listings show them.
std::string_view name_of(GroupConfig::Kind kind);
std::string_view type_name_of(const Entry& entry);

}  // namespace torvale
