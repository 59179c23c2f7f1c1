#pragma once

#include <string>

#include "async/task_scope.h"

namespace torvale {

// Shows a page in the user's browser, which outlives this program. Other users, who see what
// programs are started with, don't learn which. False: the desktop has no way to find a browser.
bool open_in_browser(const TaskScope& scope, const std::string& url);

}  // namespace torvale
