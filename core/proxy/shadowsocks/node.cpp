#include "proxy/shadowsocks/node.h"

#include <fmt/format.h>

namespace torvale {
namespace {

[[noreturn]] void refuse_mode() {
    throw OptionError("'plugin-opts.mode': obfs mode error");
}

WebSocketPlugin read_gost_plugin(SectionReader& reader) {
    try {
        return read_web_socket_plugin(reader, true);
    } catch (const OptionRefusal&) {
        throw;
    } catch (OptionError& error) {
        error.message.insert(0, "initialize gost-plugin error: ");
        throw;
    }
}

ShadowsocksOptions::Plugin read_plugin(SectionReader& node) {
    const std::string name = node.text("plugin");
    const YamlMapping none;
    const YamlMapping* block = node.mapping("plugin-opts");
    if (name.empty()) return {};
    if (name == "restls" || name == "kcptun")
        throw OptionRefusal(
            fmt::format("shadowsocks plugin '{}' is not supported by this core", name));

    SectionReader reader = node.inside(block ? *block : none, "plugin-opts", KeySpelling::AnyCase);
    if (name == "obfs") {
        SimpleObfs obfs = read_simple_obfs(reader);
        if (obfs.mode != "tls" && obfs.mode != "http") refuse_mode();
        return obfs;
    }
    if (name == "v2ray-plugin" || name == "gost-plugin") {
        WebSocketPlugin plugin = name == "gost-plugin" ? read_gost_plugin(reader)
                                                       : read_web_socket_plugin(reader, false);
        if (plugin.mode != "websocket") refuse_mode();
        return plugin;
    }
    if (name == "shadow-tls") return read_shadow_tls_plugin(reader);
    if (name == "jls") return read_jls_plugin(reader);
    throw OptionRefusal("'plugin': unknown shadowsocks plugin");
}

}  // namespace

std::shared_ptr<const NodeOptions> read_shadowsocks_options(SectionReader& reader) {
    ShadowsocksOptions options;
    options.server = read_endpoint(reader);
    options.password = reader.required_text("password");
    options.cipher = reader.required_text("cipher");
    options.plugin = read_plugin(reader);
    options.udp_over_tcp = read_udp_over_stream(reader, "udp-over-tcp");
    const std::string hello = read_hello(reader);
    if (auto* tls = std::get_if<NodeTls>(&options.plugin)) tls->hello = hello;
    return std::make_shared<ShadowsocksOptions>(std::move(options));
}

}  // namespace torvale
