#include "proxy/catalogue/share_links.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "links/link_nodes.h"
#include "links/link_url.h"
#include "links/node_view.h"
#include "proxy/catalogue/kinds.h"
#include "proxy/catalogue/read_node.h"

namespace torvale {
namespace {

Result<> decode_link(std::string_view link, std::string_view scheme, LinkNodes& nodes) {
    constexpr size_t kLongestScheme = 15;
    for (const ProxyKind* kind : proxy_kinds())
        for (std::string_view known : Split(kind->links.schemes, ' '))
            if (!scheme.empty() && scheme == known) return kind->links.decode(link, nodes);
    if (scheme.size() > kLongestScheme) return fail(ErrorKind::InvalidData, "it is no link");
    return fail(ErrorKind::Unsupported, "no kind of node has links with " + quote(scheme));
}

// What the body says, if it is in base64.
std::string decode_body(std::string_view body) {
    if (body.contains("://")) return std::string(body);
    return decode_link_base64(trim(body, "\n\r ")).value_or("");
}

}  // namespace

Result<Subscription> decode_subscription(std::string_view body) {
    constexpr size_t kMostFaults = 100;
    const std::string text = decode_body(skip_byte_order_mark(body));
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
        if (nodes.names() > kMostNodes)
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
    const ProxyKind* kind = find_node_kind(view.text("type"));
    return kind && kind->links.encode ? kind->links.encode(view) : "";
}

}  // namespace torvale
