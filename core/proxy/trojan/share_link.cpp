#include "proxy/trojan/share_link.h"

#include "base/text.h"
#include "base/utf8.h"
#include "links/stream_node.h"
#include "links/transport.h"

namespace torvale {

Result<> decode_trojan_link(std::string_view link, LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_link_url(link));
    const LinkQuery& query = url.query;
    YamlMapping node{{"name", nodes.claim_name(url.fragment)},
                     {"type", "trojan"},
                     {"server", url.host},
                     {"port", url.port},
                     {"password", url.user_info()},
                     {"udp", true},
                     {"skip-cert-verify", is_yes(query.first("allowInsecure"))}};
    set_if_given(node, "sni", query.first("sni"));
    set_list_if_given(node, "alpn", query.first("alpn"));
    const std::string network = to_lower_utf8(query.first("type"));
    set_if_given(node, "network", network);
    if (network == "ws" || network == "httpupgrade") {
        YamlMapping headers = browser_headers();
        set_if_given(headers, "Host", query.first("host"));
        YamlMapping ws{{"path", query.first("path")}, {"headers", std::move(headers)}};
        settle_upgrade(node, ws);
        node.set("ws-opts", std::move(ws));
    } else if (network == "grpc") {
        node.set("grpc-opts", make_grpc_options(query.first("serviceName")));
    }
    const std::string& hello = query.first("fp");
    node.set("client-fingerprint", hello.empty() ? "chrome" : hello);
    set_if_given(node, "fingerprint", query.first("pcs"));
    TRY(read_link_reality(query, node));
    nodes.add(std::move(node));
    return {};
}

std::string encode_trojan_link(const NodeView& node) {
    if (hides_behind_site(node)) return "";
    LinkParameters parameters;
    if (node.flag("skip-cert-verify")) parameters["allowInsecure"] = "1";
    const std::string network = link_network(node);
    const NodeView ws = node.block("ws-opts");
    if (network == "grpc") {
        parameters["type"] = network;
        add_if_given(parameters, "serviceName", node.block("grpc-opts").text("grpc-service-name"));
    } else if (network == "ws" || network == "httpupgrade") {
        if (network == "httpupgrade" && ws.flag("v2ray-http-upgrade-fast-open"))
            return "";  // links of this kind have no place for it
        parameters["type"] = network;
        add_if_given(parameters, "path", ws.text("path"));
        add_if_given(parameters, "host", ws.block("headers").first_text("host"));
    } else if (is_one_of(network, {"h2", "http", "xhttp"})) {
        return "";  // all other words mean a plain stream
    }
    write_link_reality(node, parameters);
    add_if_given(parameters, "sni", node.text("sni"));
    add_if_given(parameters, "alpn", node.joined_texts("alpn"));
    add_if_given(parameters, "fp", node.text("client-fingerprint"));
    add_if_given(parameters, "pcs", node.text("fingerprint"));
    return write_node_link(node, "trojan", write_user_info(node.text("password")),
                           std::move(parameters));
}

}  // namespace torvale
