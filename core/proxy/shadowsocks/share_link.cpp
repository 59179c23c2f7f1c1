#include "proxy/shadowsocks/share_link.h"

#include <algorithm>

#include "base/percent.h"
#include "base/text.h"
#include "links/link_url.h"

namespace torvale {
namespace {

// "tls" alone, or "tls=true"; never the host "tls.example".
bool says_tls(const LinkQuery& options) {
    return std::ranges::any_of(options.pairs, [](const auto& option) {
        return option.first == "tls" && (option.second.empty() || is_yes(option.second));
    });
}

// "obfs-local;obfs=http;obfs-host=a.example"
void read_plugin(const std::string& text, YamlMapping& node) {
    const auto parts = split_once(text, ";");
    if (!parts) return;
    std::string options(parts->second);
    std::ranges::replace(options, ';', '&');
    const LinkQuery query = LinkQuery::parse(options);
    if (parts->first.contains("obfs")) {
        node.set("plugin", "obfs");
        node.set("plugin-opts",
                 YamlMapping{{"mode", query.first("obfs")}, {"host", query.first("obfs-host")}});
    } else if (parts->first.contains("v2ray-plugin")) {
        node.set("plugin", "v2ray-plugin");
        const std::string& mode = query.first("mode", "obfs");
        node.set("plugin-opts", YamlMapping{{"mode", mode.empty() ? "websocket" : mode},
                                            {"host", query.first("host", "obfs-host")},
                                            {"path", query.first("path")},
                                            {"tls", says_tls(query)}});
    } else {  // without it, the node would reach nobody
        YamlMapping all;
        for (const auto& [name, value] : query.pairs)
            all.set(name, value);
        node.set("plugin", parts->first);
        node.set("plugin-opts", std::move(all));
    }
}

std::string write_plugin(const std::string& plugin, const NodeView& options) {
    // Only what would be taken for something else is escaped: few programs expect escapes here.
    auto text = [&](std::string_view key) {
        return percent_encode(options.text(key), "=/:@?!$'()*,[]#");
    };
    if (plugin == "obfs") return "obfs-local;obfs=" + text("mode") + ";obfs-host=" + text("host");
    return "v2ray-plugin;mode=" + text("mode") + ";host=" + text("host") + ";path=" + text("path") +
           (options.flag("tls") ? ";tls" : "");
}

}  // namespace

Result<> decode_shadowsocks_link(std::string_view link, LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_packed_link_url(link));
    TRY(url.require_address());
    const auto login = url.login();
    if (!login) return fail(ErrorKind::InvalidData, "there is no method with a password");
    YamlMapping node{{"name", url.fragment}, {"type", "ss"},           {"server", url.host},
                     {"port", url.port},     {"cipher", login->first}, {"password", login->second},
                     {"udp", true}};
    if (url.query.first("udp-over-tcp") == "true" || url.query.first("uot") == "1")
        node.set("udp-over-tcp", true);
    read_plugin(url.query.first("plugin"), node);
    nodes.add(std::move(node));
    return {};
}

std::string encode_shadowsocks_link(const NodeView& node) {
    LinkParameters parameters;
    if (node.flag("udp-over-tcp")) parameters["uot"] = "1";
    if (const std::string plugin = node.text("plugin"); !plugin.empty()) {
        if (plugin != "obfs" && plugin != "v2ray-plugin") return "";
        parameters["plugin"] = write_plugin(plugin, node.block("plugin-opts"));
    }
    return write_node_link(node, "ss", write_user_info(node.text("cipher"), node.text("password")),
                           std::move(parameters));
}

}  // namespace torvale
