#pragma once

#include <vector>

#include "mitm/modules/interception.h"
#include "options/warning.h"
#include "profile/raw_profile.h"

namespace torvale {

class Home;

// Reads the files of modules that the profile names, which lie below `mitm` in the home directory.
// Blocks. `home` may be null: there is none.
mitm::ModuleTexts read_module_files(const Home* home, const YamlMapping& mitm);

// Whatever is wrong with the section only costs its own settings and rules.
mitm::Interception read_mitm_section(const RawProfile& profile, const mitm::ModuleTexts& texts,
                                     std::vector<ProfileWarning>& warnings);

}  // namespace torvale
