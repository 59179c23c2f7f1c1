#pragma once

#include <memory>

#include "dns/script_hooks.h"

// What isn't built yet. Each part keeps its place among the engine's services, and whoever asks for
// it is told.
namespace torvale {

std::shared_ptr<ScriptHooks> no_scripts();

}  // namespace torvale
