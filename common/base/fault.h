#pragma once

#include <string_view>

namespace torvale {

// Where code below the log says that something went wrong which nobody handles: an exception that
// left a task, a loop that was held too long. Goes to standard error until the log takes over. The
// handler may be called from any thread.
using FaultHandler = void (*)(std::string_view message);

void report_fault(std::string_view message);
void handle_faults_with(FaultHandler handler);

}  // namespace torvale
