#include "proxy/ssr/share_link.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "base/utf8.h"
#include "links/link_url.h"

namespace torvale {
namespace {

std::string decode_text(std::string_view text) {
    const auto decoded = decode_link_base64(text);
    return decoded && is_utf8(*decoded) ? *decoded : "";
}

}  // namespace

// In base64: "server:port:protocol:method:obfs:password/?remarks=name&...", where the password and
// all parameters are in base64 once more. There may be no parameters.
Result<> decode_ssr_link(std::string_view link, LinkNodes& nodes) {
    const auto parts = split_once(link, "://");
    const std::string text = decode_text(parts ? parts->second : link);
    const auto body = split_once(text, "/?");
    std::vector<std::string_view> fields;
    for (std::string_view field : Split(body ? body->first : text, ':'))
        fields.push_back(field);
    if (fields.size() < 6) return fail(ErrorKind::InvalidData, "it is no SSR link");
    const auto others = fields.end() - 5;  // an IPv6 server has colons of its own

    std::string parameters(body ? body->second : "");
    std::ranges::replace(parameters, '+', '-');  // no space, but base64
    const LinkQuery query = LinkQuery::parse(parameters);
    YamlMapping node{{"name", decode_text(query.first("remarks"))},
                     {"type", "ssr"},
                     {"server", fmt::format("{}", fmt::join(fields.begin(), others, ":"))},
                     {"port", others[0]},
                     {"cipher", others[2]},
                     {"password", decode_text(others[4])},
                     {"obfs", others[3]},
                     {"protocol", others[1]},
                     {"udp", true}};
    set_if_given(node, "obfs-param", decode_text(query.first("obfsparam")));
    set_if_given(node, "protocol-param", decode_text(query.first("protoparam")));
    nodes.add(std::move(node));
    return {};
}

std::string encode_ssr_link(const NodeView& node) {
    if (node.text("server").contains(':')) return "";
    std::string body;
    for (auto key : {"server", "port", "protocol", "cipher", "obfs"})
        body += node.text(key) + ":";
    body += encode_link_base64(node.text("password"));
    body += "/?obfsparam=" + encode_link_base64(node.text("obfs-param"));
    body += "&protoparam=" + encode_link_base64(node.text("protocol-param"));
    body += "&remarks=" + encode_link_base64(node.text("name"));
    return "ssr://" + encode_link_base64(body);
}

}  // namespace torvale
