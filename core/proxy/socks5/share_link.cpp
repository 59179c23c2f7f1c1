#include "proxy/socks5/share_link.h"

#include "links/login_link.h"

namespace torvale {

Result<> decode_socks5_link(std::string_view link, LinkNodes& nodes) {
    YamlMapping node = TRY(decode_login_link(link, "socks5", nodes));
    node.set("udp", true);
    nodes.add(std::move(node));
    return {};
}

std::string encode_socks5_link(const NodeView& node) {
    if (node.flag("tls")) return "";  // its login would travel in the clear
    return encode_login_link("socks5", node);
}

}  // namespace torvale
