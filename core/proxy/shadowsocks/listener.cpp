#include "proxy/shadowsocks/listener.h"

#include "options/listener_users.h"

namespace torvale {
namespace {

ObfsDisguise read_obfuscation(SectionReader& reader) {
    auto block = reader.section("simple-obfs");
    if (!block) return ObfsDisguise::None;
    const bool enabled = block->flag("enable");
    const std::string mode = block->text("mode");
    if (!enabled) return ObfsDisguise::None;
    if (mode == "http") return ObfsDisguise::Http;
    if (mode == "tls") return ObfsDisguise::Tls;
    throw OptionRefusal("unsupported simple obfs mode: " + mode);
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_shadowsocks_listener(SectionReader& reader) {
    ShadowsocksListenerOptions options;
    options.cipher = reader.required_text("cipher");
    options.password = reader.text("password");
    options.users = read_login_map(reader);
    if (options.password.empty() && options.users.empty())
        throw OptionError("shadowsocks: missing password");
    check_passwords(options.users, "shadowsocks");
    options.udp = reader.optional_flag("udp").value_or(true);
    options.obfuscation = read_obfuscation(reader);
    options.security = read_listener_security(reader, SecurityBlocks::Camouflage);
    options.mux = read_listener_mux(reader);
    return std::make_shared<ShadowsocksListenerOptions>(std::move(options));
}

}  // namespace torvale
