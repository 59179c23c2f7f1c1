#include "proxy/hysteria/share_link.h"

#include "links/link_url.h"

namespace torvale {

Result<> decode_hysteria_link(std::string_view link, LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_link_url(link));
    const LinkQuery& query = url.query;
    YamlMapping node{{"name", nodes.claim_name(url.fragment)},
                     {"type", "hysteria"},
                     {"server", url.host},
                     {"port", url.port},
                     {"sni", query.first("peer")},
                     {"obfs", query.first("obfs")}};
    set_list_if_given(node, "alpn", query.first("alpn"));
    node.set("auth_str", query.first("auth"));
    node.set("protocol", query.first("protocol"));
    node.set("down", query.first("down", "downmbps"));
    node.set("up", query.first("up", "upmbps"));
    node.set("skip-cert-verify", is_yes(query.first("insecure")));
    nodes.add(std::move(node));
    return {};
}

std::string encode_hysteria_link(const NodeView& node) {
    LinkParameters parameters;
    add_if_given(parameters, "peer", node.text("sni"));
    add_if_given(parameters, "alpn", node.joined_texts("alpn"));
    add_if_given(parameters, "auth", node.text("auth-str"));
    for (auto key : {"obfs", "protocol", "up", "down"})
        add_if_given(parameters, key, node.text(key));
    if (node.flag("skip-cert-verify")) parameters["insecure"] = "1";
    return write_node_link(node, "hysteria", {}, std::move(parameters));
}

}  // namespace torvale
