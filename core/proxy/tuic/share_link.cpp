#include "proxy/tuic/share_link.h"

#include "base/text.h"
#include "crypto/uuid.h"
#include "links/link_url.h"

namespace torvale {

Result<> decode_tuic_link(std::string_view link, LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_link_url(link));
    YamlMapping node{{"name", nodes.claim_name(url.fragment)},
                     {"type", "tuic"},
                     {"server", url.host},
                     {"port", url.port},
                     {"udp", true}};
    const std::string username = url.username.value_or("");
    const auto login = split_once(username, ":");
    if (url.password) {
        node.set("uuid", username);
        node.set("password", *url.password);
    } else if (login && Uuid::parse(login->first)) {  // some escape the ":"
        node.set("uuid", login->first);
        node.set("password", login->second);
    } else {
        node.set("token", username);
    }
    set_if_given(node, "congestion-controller", url.query.first("congestion_control"));
    set_list_if_given(node, "alpn", url.query.first("alpn"));
    set_if_given(node, "sni", url.query.first("sni"));
    if (url.query.first("disable_sni") == "1") node.set("disable-sni", true);
    set_if_given(node, "udp-relay-mode", url.query.first("udp_relay_mode"));
    nodes.add(std::move(node));
    return {};
}

std::string encode_tuic_link(const NodeView& node) {
    LinkParameters parameters;
    add_if_given(parameters, "congestion_control", node.text("congestion-controller"));
    add_if_given(parameters, "alpn", node.joined_texts("alpn"));
    add_if_given(parameters, "sni", node.text("sni"));
    if (node.flag("disable-sni")) parameters["disable_sni"] = "1";
    add_if_given(parameters, "udp_relay_mode", node.text("udp-relay-mode"));
    const std::string uuid = node.text("uuid");
    return write_node_link(node, "tuic",
                           uuid.empty() ? write_user_info(node.text("token"))
                                        : write_user_info(uuid, node.text("password")),
                           std::move(parameters));
}

}  // namespace torvale
