#include "links/node_view.h"

#include <fmt/ranges.h>

#include "options/values.h"
#include "yaml/scalar.h"

namespace torvale {

std::string NodeView::text(std::string_view key) const {
    const YamlValue* value = mapping_->find_option(key);
    return value ? scalar_text(*value).value_or("") : "";
}

bool NodeView::flag(std::string_view key) const {
    const YamlValue* value = mapping_->find_option(key);
    return value && to_flag(*value).value_or(false);
}

std::vector<std::string> NodeView::texts(std::string_view key) const {
    const YamlValue* value = mapping_->find_option(key);
    if (!value || !is_set(*value)) return {};
    return to_texts(*value);
}

std::string NodeView::first_text(std::string_view key) const {
    auto all = texts(key);
    return all.empty() ? "" : std::move(all.front());
}

std::string NodeView::joined_texts(std::string_view key) const {
    return fmt::format("{}", fmt::join(texts(key), ","));
}

NodeView NodeView::block(std::string_view key) const {
    static const YamlMapping kNone;
    const YamlValue* value = mapping_->find_option(key);
    return NodeView(value && value->mapping() ? *value->mapping() : kNone);
}

bool hides_behind_site(const NodeView& node) {
    return !node.block("jls-opts").mapping().empty() ||
           !node.block("shadow-tls-opts").mapping().empty();
}

std::string write_address(const NodeView& node) {
    return bracket_host(node.text("server")) + ":" + node.text("port");
}

std::string write_node_link(const NodeView& node, std::string_view scheme,
                            std::optional<std::string> user_info, LinkParameters parameters) {
    return write_link({.scheme = std::string(scheme),
                       .user_info = std::move(user_info),
                       .address = write_address(node),
                       .parameters = std::move(parameters),
                       .name = node.text("name")});
}

}  // namespace torvale
