#pragma once

#include <vector>

#include "profile/mitm_input.h"
#include "profile/raw_profile.h"

namespace torvale {

// Puts what modules bring for DNS, hosts and rule providers into the profile, as if it were written
// there. Gives the names of the rule providers that read a module's own files: the only ones that
// may.
NameSet apply_modules(RawProfile& profile, const std::vector<ModuleAdditions>& modules,
                      std::vector<ModuleProblem>& problems);

}  // namespace torvale
