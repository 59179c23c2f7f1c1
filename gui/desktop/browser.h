#pragma once

#include <functional>
#include <string>

#include "async/task_scope.h"

namespace torvale {

// Shows a page in the user's browser, which outlives this program. Other users, who see what
// programs are started with, don't learn which. False: it's clear at once that no browser opens;
// `on_failure` is called then, and when that turns out later.
bool open_in_browser(const TaskScope& scope, const std::string& url,
                     std::function<void()> on_failure);

}  // namespace torvale
