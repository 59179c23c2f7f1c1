#include "proxy/catalogue/share_links.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "links/link_nodes.h"
#include "links/link_url.h"
#include "links/node_view.h"
#include "proxy/anytls/link.h"
#include "proxy/catalogue/read_node.h"
#include "proxy/http/link.h"
#include "proxy/hysteria/link.h"
#include "proxy/hysteria2/link.h"
#include "proxy/mieru/link.h"
#include "proxy/naive/link.h"
#include "proxy/shadowsocks/link.h"
#include "proxy/socks5/link.h"
#include "proxy/ssr/link.h"
#include "proxy/trojan/link.h"
#include "proxy/tuic/link.h"
#include "proxy/vless/link.h"
#include "proxy/vmess/link.h"

namespace torvale {
namespace {

struct LinkKind {
    std::string_view type;  // of the node
    std::vector<std::string_view> schemes;
    Result<> (*decode)(std::string_view link, LinkNodes& nodes);
    std::string (*encode)(const NodeView& node);
};

const std::vector<LinkKind>& link_kinds() {
    static const std::vector<LinkKind> kKinds = {
        {"ss", {"ss"}, decode_shadowsocks_link, encode_shadowsocks_link},
        {"ssr", {"ssr"}, decode_ssr_link, encode_ssr_link},
        {"vmess", {"vmess"}, decode_vmess_link, encode_vmess_link},
        {"vless", {"vless"}, decode_vless_link, encode_vless_link},
        {"trojan", {"trojan"}, decode_trojan_link, encode_trojan_link},
        {"tuic", {"tuic"}, decode_tuic_link, encode_tuic_link},
        {"hysteria", {"hysteria"}, decode_hysteria_link, encode_hysteria_link},
        {"hysteria2",
         {"hysteria2", "hy2", "hysteria2+realm", "hy2+realm"},
         decode_hysteria2_link,
         encode_hysteria2_link},
        {"naive", {"naive+https", "naive+quic"}, decode_naive_link, encode_naive_link},
        {"http", {"http", "https"}, decode_http_link, encode_http_link},
        {"socks5", {"socks", "socks5", "socks5h"}, decode_socks5_link, encode_socks5_link},
        {"anytls", {"anytls"}, decode_anytls_link, encode_anytls_link},
        {"mieru", {"mierus"}, decode_mieru_link, encode_mieru_link},
    };
    return kKinds;
}

Result<> decode_link(std::string_view link, std::string_view scheme, LinkNodes& nodes) {
    constexpr size_t kLongestScheme = 15;
    for (const LinkKind& kind : link_kinds())
        for (std::string_view known : kind.schemes)
            if (scheme == known) return kind.decode(link, nodes);
    if (scheme.size() > kLongestScheme) return fail(ErrorKind::InvalidData, "it is no link");
    return fail(ErrorKind::Unsupported, "no kind of node has links with " + quote(scheme));
}

// What the body says, if it is in base64.
std::string decode_body(std::string_view body) {
    if (!body.contains("://"))
        if (auto text = decode_link_base64(trim(body, "\n\r "))) return std::move(*text);
    return std::string(body);
}

}  // namespace

Result<Subscription> decode_subscription(std::string_view body) {
    constexpr size_t kMostFaults = 100;
    constexpr std::string_view kByteOrderMark = "\xef\xbb\xbf";
    if (body.starts_with(kByteOrderMark)) body.remove_prefix(kByteOrderMark.size());
    const std::string text = decode_body(body);
    LinkNodes nodes;
    Subscription subscription;
    size_t number = 0;
    for (std::string_view written : Split(text, '\n')) {
        ++number;
        const std::string line = repair_utf8(std::string(written));
        const std::string_view link(line.data(), line.find_last_not_of(" \r") + 1);
        const auto parts = split_once(link, "://");
        if (!parts) continue;
        auto result = decode_link(link, to_lower(parts->first), nodes);
        if (!result && subscription.faults.size() < kMostFaults)
            subscription.faults.push_back({number, result.error().text()});
        if (nodes.size() > kMostNodes)
            return fail(ErrorKind::InvalidData, fmt::format("more than {} links", kMostNodes));
    }
    subscription.nodes = nodes.take();
    if (subscription.nodes.empty())
        return fail(ErrorKind::InvalidData, "convert v2ray subscribe error: format invalid");
    return subscription;
}

std::string encode_share_link(const YamlMapping& node) {
    const NodeView view(node);
    if (view.text("server").empty()) return "";
    auto kind = std::ranges::find(link_kinds(), view.text("type"), &LinkKind::type);
    return kind == link_kinds().end() ? "" : kind->encode(view);
}

}  // namespace torvale
