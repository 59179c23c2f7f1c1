#pragma once

#include "async/event.h"
#include "async/sync.h"
#include "async/task.h"

namespace torvale {

// Waits that can race others: until the list is woken, or the event has happened.
Task<> wait_for(WaitList* list);
Task<> wait_for(Event* event);

}  // namespace torvale
