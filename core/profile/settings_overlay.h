#pragma once

#include <string_view>

#include "base/error.h"
#include "yaml/document.h"

namespace torvale {

// A profile whose settings come from another text. From the profile itself come its proxies, groups
// and sub-rules, and its rules behind those of the overlay.
Result<YamlDocument> merge_settings_overlay(std::string_view profile, std::string_view overlay);

}  // namespace torvale
