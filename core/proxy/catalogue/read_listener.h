#pragma once

#include <string>
#include <variant>
#include <vector>

#include "options/listener_config.h"
#include "options/notes.h"
#include "yaml/value.h"

namespace torvale {

// A listener that this core can't serve. The profile loads without it.
struct RefusedListener {
    std::string name;
    std::string reason;
};

struct ListenerEntry {
    std::variant<ListenerConfig, RefusedListener> listener;
    std::vector<OptionNote> notes;  // none of a refused one
};

// Reads one entry of a profile's `listeners`. Throws an `OptionError` when the whole profile has to
// fail.
ListenerEntry read_listener(const YamlMapping& entry);

}  // namespace torvale
