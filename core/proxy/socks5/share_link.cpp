#include "proxy/socks5/share_link.h"

#include "links/login_link.h"

namespace torvale {

Result<> decode_socks5_link(std::string_view link, LinkNodes& nodes) {
    nodes.add(TRY(decode_login_link(link, "socks5", nodes)));
    return {};
}

std::string encode_socks5_link(const NodeView& node) {
    if (node.flag("tls")) return "";  // its login would travel in the clear
    return encode_login_link("socks5", node);
}

}  // namespace torvale
