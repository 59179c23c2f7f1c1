#include "proxy/catalogue/node_kinds.h"

namespace torvale {
namespace {

using Options = std::shared_ptr<const NodeOptions>;

Options read_nothing(SectionReader&) {
    return nullptr;
}

Options read_rematch(SectionReader& reader) {
    const auto name = reader.optional_text("target-rematch-name");
    const auto sub_rule = reader.optional_text("target-sub-rule");
    if (!name && !sub_rule)
        throw OptionError(
            "rematch requires at least one of target-rematch-name or target-sub-rule");
    RematchOptions options;
    options.target = {name.value_or(""), sub_rule.value_or("")};
    return std::make_shared<RematchOptions>(std::move(options));
}

constexpr NodeKind kKinds[] = {
    {"direct", OutboundKind::Direct, read_nothing},
    {"reject", OutboundKind::Reject, read_nothing},
    {"ss", OutboundKind::Shadowsocks},
    {"vmess", OutboundKind::Vmess},
    {"vless", OutboundKind::Vless},
    {"trojan", OutboundKind::Trojan},
    {"hysteria2", OutboundKind::Hysteria2},
    {"tuic", OutboundKind::Tuic},
    {"anytls", OutboundKind::AnyTls},
    {"socks5", OutboundKind::Socks5},
    {"http", OutboundKind::Http},
    {"wireguard", OutboundKind::WireGuard},
    {"masque", OutboundKind::Masque},
    {"openvpn", OutboundKind::OpenVpn},
    {"hysteria", OutboundKind::Hysteria},
    {"ssr", OutboundKind::ShadowsocksR},
    {"snell", OutboundKind::Snell},
    {"mieru", OutboundKind::Mieru},
    {"ssh", OutboundKind::Ssh},
    {"shadowquic", OutboundKind::ShadowQuic},
    {"dns", OutboundKind::Dns, read_nothing},
    {"rematch", OutboundKind::Rematch, read_rematch},
    {"gost-relay", OutboundKind::GostRelay},
    {"naive", OutboundKind::Naive},
};

}  // namespace

std::span<const NodeKind> node_kinds() {
    return kKinds;
}

}  // namespace torvale
