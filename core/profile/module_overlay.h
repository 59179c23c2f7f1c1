#pragma once

#include <vector>

#include "mitm/modules/interception.h"
#include "profile/names.h"
#include "profile/raw_profile.h"

namespace torvale {

// Puts what modules bring for DNS, hosts and rule providers into the profile, as if it were written
// there. What no profile could be with is left out, with a warning: strangers write modules. Gives
// the names of the rule providers that read a module's own files: the only ones that may.
NameSet apply_modules(RawProfile& profile, std::vector<mitm::ListedModule>& modules,
                      std::vector<ProfileWarning>& warnings);

}  // namespace torvale
