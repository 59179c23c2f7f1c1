#include "links/link_nodes.h"

#include <fmt/format.h>

#include "base/text.h"

namespace torvale {

std::string LinkNodes::claim_name(std::string name) {
    auto [entry, is_free] = names_.emplace(name, 0);
    uint32_t& count = entry->second;  // stays valid when others join
    std::string candidate = std::move(name);
    while (!is_free) {
        candidate = fmt::format("{}-{:02}", entry->first, ++count);
        is_free = names_.emplace(candidate, 0).second;
    }
    return candidate;
}

void set_if_given(YamlMapping& node, std::string_view key, std::string_view text) {
    if (!text.empty()) node.set(std::string(key), text);
}

void set_list_if_given(YamlMapping& node, std::string_view key, std::string_view items) {
    if (items.empty()) return;
    YamlSequence list;
    for (std::string_view item : Split(items, ','))
        list.emplace_back(item);
    node.set(std::string(key), std::move(list));
}

std::optional<bool> parse_link_flag(std::string_view word) {
    if (is_one_of(word, {"1", "t", "T", "true", "TRUE", "True"})) return true;
    if (is_one_of(word, {"0", "f", "F", "false", "FALSE", "False"})) return false;
    return {};
}

bool is_yes(std::string_view word) {
    return parse_link_flag(word).value_or(false);
}

}  // namespace torvale
