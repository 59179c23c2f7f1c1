#pragma once

#include <string>
#include <vector>

#include "settings/app_settings.h"

namespace torvale {

// The keys that the user has given to something, as "Ctrl+Alt+K"; empty: none that could be meant.
std::string shortcut_of(const std::vector<HotKey>& keys, HotAction action);

}  // namespace torvale
