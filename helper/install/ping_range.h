#pragma once

#include "base/error.h"

namespace torvale {

// By itself Linux lets nobody ask other hosts for an echo without being root. From now on everybody
// may, unless the machine has a rule of its own.
Result<> allow_pings();
Result<> forbid_pings();  // takes back what `allow_pings` has changed

}  // namespace torvale
