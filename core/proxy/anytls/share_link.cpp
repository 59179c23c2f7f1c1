#include "proxy/anytls/share_link.h"

#include "links/stream_node.h"

namespace torvale {

Result<> decode_anytls_link(std::string_view link, LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_link_url(link));
    TRY(url.require_address());
    TRY(refuse_link_reality(url.query));
    const std::string username = url.username.value_or("");
    nodes.add({{"name", nodes.claim_name(url.node_name(url.port))},
               {"type", "anytls"},
               {"server", url.host},
               {"port", url.port},
               {"username", username},
               {"password", url.password.value_or(username)},
               {"sni", url.query.first("sni")},
               {"fingerprint", url.query.first("hpkp")},
               {"skip-cert-verify", url.query.first("insecure") == "1"},
               {"udp", true}});
    return {};
}

std::string encode_anytls_link(const NodeView& node) {
    if (hides_behind_site(node)) return "";
    LinkParameters parameters;
    add_if_given(parameters, "sni", node.text("sni"));
    if (node.flag("skip-cert-verify")) parameters["insecure"] = "1";
    add_if_given(parameters, "hpkp", node.text("fingerprint"));
    return write_node_link(node, "anytls", write_user_info(node.text("password")),
                           std::move(parameters));
}

}  // namespace torvale
