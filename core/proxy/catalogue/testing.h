#pragma once

#include <string>
#include <vector>

#include "yaml/document.h"

namespace torvale {

// One mapping of several texts. The values of later ones win.
inline YamlMapping parse_entry(const std::vector<std::string>& texts) {
    YamlMapping entry;
    for (const std::string& text : texts)
        for (const auto& [key, value] : load_yaml(text).value().root)
            entry.set(key, value);
    return entry;
}

}  // namespace torvale
