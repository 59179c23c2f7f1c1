#include "links/login_link.h"

#include "links/link_url.h"

namespace torvale {

Result<YamlMapping> decode_login_link(std::string_view link, std::string_view type) {
    const LinkUrl url = TRY(parse_packed_link_url(link));
    TRY(url.require_address());
    if (url.path.size() > 1)
        return fail(ErrorKind::InvalidData, "it is the address of a page, not of a proxy");
    const auto login = url.login().value_or(std::pair(url.user_info(), ""));
    return YamlMapping{{"name", url.fragment},     {"type", type},
                       {"server", url.host},       {"port", url.port},
                       {"username", login.first},  {"password", login.second},
                       {"skip-cert-verify", false}};
}

std::string encode_login_link(std::string_view scheme, const NodeView& node) {
    const std::string username = node.text("username"), password = node.text("password");
    std::optional<std::string> login;
    if (!username.empty() || !password.empty()) login = write_user_info(username, password);
    return write_node_link(node, scheme, std::move(login), {});
}

}  // namespace torvale
