#include "proxy/catalogue/listener_kinds.h"

#include "proxy/anytls/listener.h"
#include "proxy/catalogue/plain_listeners.h"
#include "proxy/hysteria2/listener.h"
#include "proxy/hysteria2/realm_listener.h"
#include "proxy/mieru/listener.h"
#include "proxy/shadowquic/listener.h"
#include "proxy/shadowsocks/listener.h"
#include "proxy/snell/listener.h"
#include "proxy/trojan/listener.h"
#include "proxy/tuic/listener.h"
#include "proxy/vless/listener.h"
#include "proxy/vmess/listener.h"

namespace torvale {
namespace {

constexpr ListenerKind kKinds[] = {
    {"http", read_http_listener},
    {"socks", read_socks_listener},
    {"mixed", read_socks_listener},
    {"redir"},
    {"tproxy", read_transparent_listener},
    {"tunnel", read_fixed_target_listener},
    {"shadowsocks", read_shadowsocks_listener},
    {"snell", read_snell_listener},
    {"vmess", read_vmess_listener},
    {"vless", read_vless_listener},
    {"trojan", read_trojan_listener},
    {"tuic", read_tuic_listener},
    {"hysteria2", read_hysteria2_listener},
    {"hysteria2-realm", read_realm_listener},
    {"anytls", read_anytls_listener},
    {"mieru", read_mieru_listener},
    {"shadowquic", read_shadowquic_listener},
};

}  // namespace

std::span<const ListenerKind> listener_kinds() {
    return kKinds;
}

}  // namespace torvale
