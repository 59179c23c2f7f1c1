#include "proxy/vless/share_link.h"

#include "base/utf8.h"
#include "links/stream_node.h"

namespace torvale {

Result<> decode_vless_link(std::string_view link, LinkNodes& nodes) {
    LinkUrl url = TRY(parse_link_url(link));
    if (auto host = decode_link_base64(url.host); host && is_utf8(*host)) url.host = *host;
    YamlMapping node = TRY(read_stream_node(url, nodes));
    set_if_given(node, "flow", to_lower_utf8(url.query.first("flow")));
    set_if_given(node, "encryption", url.query.first("encryption"));
    nodes.add(std::move(node));
    return {};
}

std::string encode_vless_link(const NodeView& node) {
    if (hides_behind_site(node)) return "";
    LinkParameters parameters = write_stream_parameters(node);
    for (auto key : {"flow", "encryption"})
        add_if_given(parameters, key, node.text(key));
    return write_node_link(node, "vless", write_user_info(node.text("uuid")),
                           std::move(parameters));
}

}  // namespace torvale
