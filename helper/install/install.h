#pragma once

#include <sys/types.h>

#include <string>

#include "base/error.h"

namespace torvale {

// Makes the helper and the core that lie beside this program, and the program that the core runs
// scripts in, a service of the machine, for the user of the given process. A service that runs
// already is replaced, or goes on when that fails. The digests are the SHA-256 that the two others
// must have.
Result<> install(pid_t owner_process, const std::string& core_digest,
                 const std::string& script_worker_digest);

// Leaves nothing behind. Fine if there is nothing.
Result<> uninstall();

}  // namespace torvale
