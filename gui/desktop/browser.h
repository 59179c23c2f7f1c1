#pragma once

#include <string>

#include "async/task_scope.h"

namespace torvale {

// Shows a page in the user's browser, which outlives this program. False: the desktop has no way to
// find one.
bool open_in_browser(const TaskScope& scope, const std::string& url);

}  // namespace torvale
