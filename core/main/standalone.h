#pragma once

#include "async/task.h"
#include "main/command_line.h"

namespace torvale {

// Runs the core from a profile file until the console stops it. The result is the exit status.
Task<int> run_standalone(StandaloneArgs arguments);

}  // namespace torvale
