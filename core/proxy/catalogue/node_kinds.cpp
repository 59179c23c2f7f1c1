#include "proxy/catalogue/node_kinds.h"

#include "proxy/anytls/node.h"
#include "proxy/gost_relay/node.h"
#include "proxy/http/node.h"
#include "proxy/hysteria/node.h"
#include "proxy/hysteria2/node.h"
#include "proxy/masque/node.h"
#include "proxy/mieru/node.h"
#include "proxy/naive/node.h"
#include "proxy/openvpn/node.h"
#include "proxy/shadowquic/node.h"
#include "proxy/shadowsocks/node.h"
#include "proxy/snell/node.h"
#include "proxy/socks5/node.h"
#include "proxy/ssh/node.h"
#include "proxy/ssr/node.h"
#include "proxy/trojan/node.h"
#include "proxy/tuic/node.h"
#include "proxy/vless/node.h"
#include "proxy/vmess/node.h"
#include "proxy/wireguard/node.h"

namespace torvale {
namespace {

std::shared_ptr<const NodeOptions> read_rematch_options(SectionReader& reader) {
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
    {"direct", OutboundKind::Direct},
    {"reject", OutboundKind::Reject},
    {"ss", OutboundKind::Shadowsocks, read_shadowsocks_options},
    {"vmess", OutboundKind::Vmess, read_vmess_options},
    {"vless", OutboundKind::Vless, read_vless_options},
    {"trojan", OutboundKind::Trojan, read_trojan_options},
    {"hysteria2", OutboundKind::Hysteria2, read_hysteria2_options},
    {"tuic", OutboundKind::Tuic, read_tuic_options},
    {"anytls", OutboundKind::AnyTls, read_anytls_options},
    {"socks5", OutboundKind::Socks5, read_socks5_options},
    {"http", OutboundKind::Http, read_http_options},
    {"wireguard", OutboundKind::WireGuard, read_wireguard_options},
    {"masque", OutboundKind::Masque, read_masque_options},
    {"openvpn", OutboundKind::OpenVpn, read_openvpn_options},
    {"hysteria", OutboundKind::Hysteria, read_hysteria_options},
    {"ssr", OutboundKind::ShadowsocksR, read_ssr_options},
    {"snell", OutboundKind::Snell, read_snell_options},
    {"mieru", OutboundKind::Mieru, read_mieru_options},
    {"ssh", OutboundKind::Ssh, read_ssh_options},
    {"shadowquic", OutboundKind::ShadowQuic, read_shadowquic_options},
    {"dns", OutboundKind::Dns},
    {"rematch", OutboundKind::Rematch, read_rematch_options},
    {"gost-relay", OutboundKind::GostRelay, read_gost_relay_options},
    {"naive", OutboundKind::Naive, read_naive_options},
};

}  // namespace

std::span<const NodeKind> node_kinds() {
    return kKinds;
}

}  // namespace torvale
