#include "proxy/http/share_link.h"

#include "base/text.h"
#include "links/login_link.h"

namespace torvale {

Result<> decode_http_link(std::string_view link, LinkNodes& nodes) {
    YamlMapping node = TRY(decode_login_link(link, "http", nodes));
    if (to_lower(link).starts_with("https:")) node.set("tls", true);
    nodes.add(std::move(node));
    return {};
}

std::string encode_http_link(const NodeView& node) {
    return encode_login_link(node.flag("tls") ? "https" : "http", node);
}

}  // namespace torvale
