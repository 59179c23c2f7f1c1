#pragma once

#include "async/task.h"
#include "base/clock.h"

namespace torvale {

// Waits for so long, but counts only time in which this program got to run itself. Where the
// computer sleeps or is very busy, it's not the core's fault that it doesn't answer.
Task<> be_patient(Clock::duration time);

}  // namespace torvale
