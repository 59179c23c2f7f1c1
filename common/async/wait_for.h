#pragma once

#include "async/sync.h"
#include "async/task.h"

namespace torvale {

// Ends when the list is woken: a wait that can race others.
Task<> wait_for(WaitList* list);

}  // namespace torvale
