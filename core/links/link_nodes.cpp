#include "links/link_nodes.h"

#include <fmt/format.h>

#include "base/text.h"
#include "links/node_view.h"

namespace torvale {

void LinkNodes::add(YamlMapping node) {
    const NodeView view(node);
    std::string name = view.text("name");
    if (name.empty()) name = view.text("server") + ":" + view.text("port");
    node.set("name", claim_name(std::move(name)));
    nodes_.push_back(std::move(node));
}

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
        list.emplace_back(trim(item));
    node.set(std::string(key), std::move(list));
}

bool is_yes(std::string_view word) {
    return is_one_of(word, {"1", "t", "T", "true", "TRUE", "True"});
}

const std::string& tls_name(const LinkQuery& query) {
    return query.first("sni", "peer");
}

}  // namespace torvale
