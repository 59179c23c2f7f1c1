#include "proxy/hysteria2/share_link.h"

#include "base/percent.h"
#include "base/utf8.h"
#include "links/link_url.h"

namespace torvale {
namespace {

// The link of a server that is found through a rendezvous server, which the address names.
YamlMapping read_realm(const LinkUrl& url, const std::string& port) {
    YamlMapping realm{
        {"enable", true},
        {"server-url", "https://" + bracket_host(url.host) + (port.empty() ? "" : ":" + port)}};
    set_if_given(realm, "token", url.user_info());
    std::string_view id = url.path;
    if (id.starts_with('/')) id.remove_prefix(1);
    set_if_given(realm, "realm-id", repair_utf8(percent_decode(id)));
    YamlSequence stun_servers;
    for (std::string& server : url.query.all("stun"))
        stun_servers.emplace_back(std::move(server));
    if (!stun_servers.empty()) realm.set("stun-servers", std::move(stun_servers));
    return realm;
}

}  // namespace

Result<> decode_hysteria2_link(std::string_view link, LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_link_url(link, LinkPorts::Many));
    const LinkQuery& query = url.query;
    const std::string port = url.port.substr(0, url.port.find_first_of(",-"));
    YamlMapping node{{"name", nodes.claim_name(url.fragment)},
                     {"type", "hysteria2"},
                     {"server", url.host},
                     {"port", port.empty() ? "443" : port}};
    const bool is_in_realm = url.scheme.ends_with("+realm");
    if (port != url.port && !is_in_realm) node.set("ports", url.port);
    for (auto key : {"obfs", "obfs-password", "sni"})
        node.set(key, query.first(key));
    node.set("skip-cert-verify", is_yes(query.first("insecure")));
    set_list_if_given(node, "alpn", query.first("alpn"));
    node.set("fingerprint", query.first("pinSHA256"));
    node.set("down", query.first("down"));
    node.set("up", query.first("up"));
    if (is_in_realm) {
        node.set("realm-opts", read_realm(url, port));
        set_if_given(node, "password", query.first("auth"));
    } else {
        set_if_given(node, "password", url.user_info());
    }
    nodes.add(std::move(node));
    return {};
}

std::string encode_hysteria2_link(const NodeView& node) {
    if (node.block("realm-opts").flag("enable")) return "";
    LinkParameters parameters;
    for (auto key : {"sni", "obfs", "obfs-password", "up", "down"})
        add_if_given(parameters, key, node.text(key));
    if (node.flag("skip-cert-verify")) parameters["insecure"] = "1";
    add_if_given(parameters, "alpn", node.joined_texts("alpn"));
    add_if_given(parameters, "pinSHA256", node.text("fingerprint"));
    const std::string server = node.text("server"), ports = node.text("ports"),
                      password = node.text("password");
    LinkParts parts{.scheme = "hysteria2",
                    .address = write_address(node),
                    .parameters = std::move(parameters),
                    .name = node.text("name")};
    if (!password.empty()) parts.user_info = write_user_info(password);
    if (!ports.empty() && !server.contains(':')) parts.address = server + ":" + ports;
    return write_link(parts);
}

}  // namespace torvale
