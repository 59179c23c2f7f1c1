#pragma once

#include <sys/types.h>

#include <string>

#include "async/task.h"
#include "base/error.h"
#include "service/core_program.h"

namespace torvale {

struct ServiceSettings {
    uid_t owner;
    CoreProgram core;
    std::string own_path;        // this program's file
    std::string runtime_folder;  // where the port is told
};

// Serves programs of the owner on a port of loopback, and nobody else, until the process is asked
// to stop. SIGINT and SIGTERM must be blocked.
Task<Result<>> run_service(ServiceSettings settings);

}  // namespace torvale
