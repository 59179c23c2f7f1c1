#include "links/login_link.h"

#include "base/text.h"
#include "base/utf8.h"
#include "links/stream_node.h"

namespace torvale {

Result<YamlMapping> decode_login_link(std::string_view link, std::string_view type,
                                      LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_link_url(link));
    TRY(url.require_address());
    TRY(refuse_link_reality(url.query));
    std::string login = url.user_info();
    if (auto text = decode_link_base64(login, Base64::Standard); text && is_utf8(*text))
        login = std::move(*text);
    const auto parts = split_once(login, ":");
    return YamlMapping{{"name", nodes.claim_name(url.node_name(url.port))},
                       {"type", type},
                       {"server", url.host},
                       {"port", url.port},
                       {"username", parts ? parts->first : login},
                       {"password", parts ? parts->second : ""},
                       {"skip-cert-verify", false}};
}

std::string encode_login_link(std::string_view scheme, const NodeView& node) {
    const std::string username = node.text("username"), password = node.text("password");
    std::optional<std::string> login;
    if (!username.empty() || !password.empty()) login = write_user_info(username, password);
    return write_node_link(node, scheme, std::move(login), {});
}

}  // namespace torvale
