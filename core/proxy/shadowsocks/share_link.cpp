#include "proxy/shadowsocks/share_link.h"

#include <algorithm>

#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "links/link_url.h"

namespace torvale {
namespace {

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidData, std::move(message));
}

// Many links have the semicolons between a plugin's options as they are.
Result<LinkUrl> parse_url(std::string_view link) {
    std::string escaped;
    // "obfs-local;obfs=http" becomes "obfs-local%3Bobfs=http". Semicolons that are already escaped
    // stay as they are.
    for (char c : link)
        escaped += c == ';' ? "%3B" : std::string_view(&c, 1);
    return parse_link_url(escaped);
}

// Old links have all of "method:password@host:port" in base64, where nothing is escaped.
Result<LinkUrl> parse_old_url(const LinkUrl& url) {
    // Base64 may contain "/", at which the URL parser has split the text into host and path, so
    // both are joined again.
    const std::string packed = url.host + (url.path == "/" ? "" : url.path);  // has "/" of its own
    auto text = decode_link_base64(trim(packed, "="), Base64::Standard);
    if (!text || !is_utf8(*text)) return refuse("the link has no port");
    // The last "@" counts, as the password may have some too: in "aes-128-gcm:p@ss@host:8388" the
    // login is "aes-128-gcm:p@ss". It is escaped so that the second parsing finds the same border.
    if (const size_t at = text->rfind('@'); at != text->npos)
        text->replace(0, at, write_user_info(text->substr(0, at)));
    return parse_url("ss://" + *text);
}

// The method and the password, which may stand in base64 together.
Result<std::pair<std::string, std::string>> read_login(const LinkUrl& url) {
    if (url.password) return std::pair(*url.username, *url.password);
    const std::string written = url.username.value_or("");
    // The text is tried as written first, then decoded. Base64 has no colon, so a packed login
    // fails the first attempt. Text that can't be decoded counts as empty and fails the second.
    for (const std::string& text : {written, decode_link_base64(written).value_or("")})
        if (const auto parts = split_once(text, ":"))
            return std::pair(repair_utf8(std::string(parts->first)),
                             repair_utf8(std::string(parts->second)));
    return refuse("there is no method with a password");
}

// "obfs-local;obfs=http;obfs-host=a.example"
void read_plugin(const std::string& text, YamlMapping& node) {
    const auto parts = split_once(text, ";");
    // A plugin without options is left out of the node.
    if (!parts) return;
    std::string options(parts->second);
    // With "&" between them, the options can be read like a URL's query:
    // "obfs=http&obfs-host=a.example".
    std::ranges::replace(options, ';', '&');
    const LinkQuery query = LinkQuery::parse(options);
    if (parts->first.contains("obfs")) {
        node.set("plugin", "obfs");
        node.set("plugin-opts",
                 YamlMapping{{"mode", query.first("obfs")}, {"host", query.first("obfs-host")}});
    } else if (parts->first.contains("v2ray-plugin")) {
        node.set("plugin", "v2ray-plugin");
        const std::string& mode = query.first("mode", "obfs");
        // "tls" is a bare word without a value, so it is looked for in the text itself.
        node.set("plugin-opts", YamlMapping{{"mode", mode.empty() ? "websocket" : mode},
                                            {"host", query.first("host", "obfs-host")},
                                            {"path", query.first("path")},
                                            {"tls", text.contains("tls")}});
    }
}

// Expects one of the two plugins that encode_shadowsocks_link lets through: whatever isn't "obfs"
// is written as "v2ray-plugin".
std::string write_plugin(const std::string& plugin, const NodeView& options) {
    // Only what would be taken for something else is escaped: few programs expect escapes here.
    auto text = [&](std::string_view key) {
        std::string value;
        // A path "/a;b" is written as "/a%3Bb", since its semicolon would end the option.
        for (char c : options.text(key))
            value +=
                std::string_view("%&+;").contains(c) ? percent_encode({&c, 1}) : std::string(1, c);
        return value;
    };
    if (plugin == "obfs") return "obfs-local;obfs=" + text("mode") + ";obfs-host=" + text("host");
    return "v2ray-plugin;mode=" + text("mode") + ";host=" + text("host") + ";path=" + text("path") +
           (options.flag("tls") ? ";tls" : "");
}

}  // namespace

Result<> decode_shadowsocks_link(std::string_view link, LinkNodes& nodes) {
    LinkUrl url = TRY(parse_url(link));
    // Taken before the old form replaces `url`, as the text unpacked from base64 doesn't have the
    // link's fragment.
    const std::string name = nodes.claim_name(url.fragment);
    if (url.port.empty()) url = TRY(parse_old_url(url));
    const auto [cipher, password] = TRY(read_login(url));
    YamlMapping node{{"name", name},     {"type", "ss"},     {"server", url.host},
                     {"port", url.port}, {"cipher", cipher}, {"password", password},
                     {"udp", true}};
    // Two spellings are understood, of which encode_shadowsocks_link writes the second.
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
