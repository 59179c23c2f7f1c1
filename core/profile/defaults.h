#pragma once

#include <string>
#include <string_view>

#include "yaml/value.h"

namespace torvale {

// What a profile says where its user says nothing: a section by its root key, the settings of the
// root itself by "general". Empty for a section without defaults.
const YamlMapping& default_section(std::string_view name);

// Where the geo databases are if one folder on the web has all of them; empty: nowhere. The build
// names the folder that profiles get theirs from where they say nothing.
YamlMapping geo_urls_under(const std::string& folder);

// The user's entries over the defaults. Mappings merge entry by entry; a null clears a list but no
// other default.
YamlMapping merge_over_defaults(const YamlMapping& defaults, const YamlMapping& user);

}  // namespace torvale
