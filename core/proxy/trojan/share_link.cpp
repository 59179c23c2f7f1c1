#include "proxy/trojan/share_link.h"

#include "links/stream_node.h"
#include "links/transport.h"

namespace torvale {

Result<> decode_trojan_link(std::string_view link, LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_link_url(link));
    TRY(url.require_address());
    const LinkQuery& query = url.query;
    YamlMapping node{{"name", url.fragment},
                     {"type", "trojan"},
                     {"server", url.host},
                     {"port", url.port},
                     {"password", url.user_info()},
                     {"udp", true},
                     {"skip-cert-verify", is_yes(query.first("allowInsecure"))}};
    set_if_given(node, "sni", tls_name(query));
    set_list_if_given(node, "alpn", query.first("alpn"));
    TRY(read_link_transport(query, node));
    const std::string& hello = query.first("fp");
    node.set("client-fingerprint", hello.empty() ? "chrome" : hello);
    set_if_given(node, "fingerprint", query.first("pcs"));
    TRY(read_link_reality(query, node));
    nodes.add(std::move(node));
    return {};
}

std::string encode_trojan_link(const NodeView& node) {
    LinkParameters parameters;
    if (node.flag("skip-cert-verify")) parameters["allowInsecure"] = "1";
    write_link_transport(node, parameters);
    write_link_reality(node, parameters);
    add_if_given(parameters, "sni", node.text("sni"));
    add_if_given(parameters, "alpn", node.joined_texts("alpn"));
    add_if_given(parameters, "fp", node.text("client-fingerprint"));
    add_if_given(parameters, "pcs", node.text("fingerprint"));
    return write_node_link(node, "trojan", write_user_info(node.text("password")),
                           std::move(parameters));
}

}  // namespace torvale
