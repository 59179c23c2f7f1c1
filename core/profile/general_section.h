#pragma once

#include <vector>

#include "options/general_settings.h"
#include "options/notes.h"
#include "yaml/value.h"

namespace torvale {

// Reads the settings of a profile's root, but for the addresses of geo databases. Throws an
// `OptionError`.
GeneralSettings read_general_section(const YamlMapping& general, std::vector<OptionNote>& notes);

}  // namespace torvale
