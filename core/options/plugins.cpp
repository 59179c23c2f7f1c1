#include "options/plugins.h"

#include "base/text.h"

namespace torvale {
namespace {

std::vector<std::string> read_alpn(SectionReader& reader) {
    if (reader.has("alpn")) return reader.texts("alpn");
    return {"h2", "http/1.1"};
}

std::string choose_server_name(const TextMap& headers, const std::string& host) {
    for (const auto& [name, value] : headers)
        if (equal_ignoring_case(name, "host")) return value.empty() ? host : value;
    return host;
}

}  // namespace

WebSocketPlugin read_web_socket_plugin(SectionReader& reader, bool is_gost) {
    WebSocketPlugin plugin{.is_gost = is_gost};
    plugin.tls.enabled = reader.flag("tls");
    plugin.mode = reader.text("mode");
    plugin.host = reader.optional_text("host").value_or(std::string(kHarmlessHost));
    plugin.web_socket.path = reader.text("path");
    if (!is_gost || plugin.tls.enabled) plugin.tls.ech = read_ech(reader);
    plugin.web_socket.headers = reader.text_map("headers");
    read_certificate_keys(reader, plugin.tls);
    plugin.mux = reader.flag("mux");
    if (!is_gost) {
        plugin.web_socket.raw_upgrade = reader.flag("v2ray-http-upgrade");
        plugin.web_socket.raw_upgrade_fast_open = reader.flag("v2ray-http-upgrade-fast-open");
    }
    plugin.tls.server_name = choose_server_name(plugin.web_socket.headers, plugin.host);
    plugin.tls.alpn = {"http/1.1"};
    return plugin;
}

NodeTls read_shadow_tls_plugin(SectionReader& reader) {
    NodeTls tls{.enabled = true};
    tls.server_name = reader.required_text("host");
    const auto version = reader.optional_number<uint16_t>("version").value_or(2);
    if (version < 1 || version > 3) throw OptionRefusal("'version': shadow-tls version error");
    tls.alpn = read_alpn(reader);
    tls.shadow_tls = ShadowTlsSettings{reader.text("password"), static_cast<uint8_t>(version)};
    read_certificate_keys(reader, tls);
    reader.finish();
    return tls;
}

NodeTls read_jls_plugin(SectionReader& reader) {
    NodeTls tls{.enabled = true};
    tls.server_name = reader.text("host");
    tls.alpn = read_alpn(reader);
    tls.jls = JlsOptions{reader.text("username"), reader.text("password")};
    if (tls.server_name.empty() || tls.jls->user.empty() || tls.jls->password.empty())
        throw OptionError("jls: host, username and password are required");
    return tls;
}

}  // namespace torvale
