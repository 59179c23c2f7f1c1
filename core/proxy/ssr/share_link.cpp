#include "proxy/ssr/share_link.h"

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

// The same base64 in the other alphabet, whose letters mean nothing else in a URL.
std::string make_url_safe(std::string_view text) {
    std::string safe(text);
    std::ranges::replace(safe, '+', '-');
    std::ranges::replace(safe, '/', '_');
    return safe;
}

}  // namespace

// In base64: "server:port:protocol:method:obfs:password/?remarks=name&...", where the password and
// all parameters are in base64 once more.
Result<> decode_ssr_link(std::string_view link, LinkNodes& nodes) {
    const auto parts = split_once(link, "://");
    const std::string text = decode_text(parts ? parts->second : link);
    const auto body = split_once(text, "/?");
    if (!body) return fail(ErrorKind::InvalidData, "it is no SSR link");
    std::vector<std::string> fields;
    for (std::string_view field : Split(body->first, ':'))
        fields.emplace_back(field);
    if (fields.size() != 6) return fail(ErrorKind::InvalidData, "a field is missing");

    const auto query = LinkQuery::parse_strict(make_url_safe(body->second));
    if (!query) return fail(ErrorKind::InvalidData, "a parameter is broken");
    YamlMapping node{{"name", nodes.claim_name(decode_text(query->first("remarks")))},
                     {"type", "ssr"},
                     {"server", fields[0]},
                     {"port", fields[1]},
                     {"cipher", fields[3]},
                     {"password", decode_text(make_url_safe(fields[5]))},
                     {"obfs", fields[4]},
                     {"protocol", fields[2]},
                     {"udp", true}};
    set_if_given(node, "obfs-param", decode_text(query->first("obfsparam")));
    set_if_given(node, "protocol-param", decode_text(query->first("protoparam")));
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
