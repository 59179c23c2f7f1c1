#pragma once

#include <string>

#include "async/task.h"

namespace torvale {

// Serves the GUI, which started this process and waits at the endpoint, until the link ends or the
// console asks to stop. The result is the exit status.
Task<int> run_hosted(std::string endpoint, std::string token);

}  // namespace torvale
