#pragma once

#include <sys/types.h>

#include <string>

#include "base/error.h"

namespace torvale {

// Makes the helper and the core that lie beside this program a service of the machine, for the user
// of the given process. A service that runs already is replaced, or goes on when that fails.
// `core_digest` is the SHA-256 that the core must have.
Result<> install(pid_t owner_process, const std::string& core_digest);

// Leaves nothing behind. Fine if there is nothing.
Result<> uninstall();

}  // namespace torvale
