#pragma once

#include <string>
#include <variant>
#include <vector>

#include "options/notes.h"
#include "outbound/node_config.h"
#include "yaml/value.h"

namespace torvale {

// In one profile or subscription. Each node costs memory for as long as it can be chosen, and
// strangers write these lists.
inline constexpr size_t kMostNodes = 100'000;
inline constexpr size_t kLongestNodeName = 4096;  // which every group shows again

// A node that this core can't use. The profile loads without it, but its name stays taken.
struct RefusedNode {
    std::string name;
    std::string type;  // as written
    std::string reason;
};

struct NodeEntry {
    std::variant<NodeConfig, RefusedNode> node;
    std::vector<OptionNote> notes;  // none of a refused one
};

// Reads one entry of a profile's `proxies` or of a provider. Throws an `OptionError` when the whole
// profile has to fail.
NodeEntry read_node(const YamlMapping& entry);

}  // namespace torvale
