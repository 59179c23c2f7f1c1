#pragma once

#include <sys/types.h>

#include <functional>
#include <memory>
#include <string>

#include "async/task.h"
#include "async/task_scope.h"
#include "link/core_process.h"

namespace torvale {

// A core's process, whoever started it. `end` waits for its end and tells how it came.
std::unique_ptr<CoreProcess> watch_core(const TaskScope& scope, CoreOwner owner, pid_t pid,
                                        std::function<void(int)> signal, Task<std::string> end);

}  // namespace torvale
