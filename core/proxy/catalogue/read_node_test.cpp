#include "proxy/catalogue/read_node.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "options/section_reader.h"
#include "outbound/testing.h"
#include "proxy/catalogue/build_node.h"
#include "proxy/catalogue/kinds.h"
#include "proxy/catalogue/testing.h"
#include "proxy/openvpn/node.h"
#include "proxy/shadowsocks/node.h"
#include "proxy/snell/node.h"
#include "proxy/trojan/node.h"
#include "proxy/vless/node.h"
#include "proxy/vmess/node.h"
#include "proxy/wireguard/node.h"
#include "tls/connector.h"
#include "tls/trust_store.h"

namespace torvale {
namespace {

using ::testing::ElementsAre;

// What a user learns of an entry, line by line.
std::string report(const YamlMapping& mapping) {
    try {
        const NodeEntry entry = read_node(mapping);
        if (auto* refused = std::get_if<RefusedNode>(&entry.node))
            return "refused: " + refused->reason;
        std::string lines;
        for (const OptionNote& note : entry.notes)
            lines += (lines.empty() ? "" : "\n") + note.path + (note.is_remark() ? "" : ": ") +
                     note.message;
        return lines;
    } catch (const OptionError& error) {
        return "error: " + error.message;
    }
}

// An entry with all that its kind requires, and the keys of `rest` over that.
YamlMapping entry_of(std::string_view type, std::string_view rest) {
    static const std::map<std::string_view, std::string_view> kRequired = {
        {"ss", "{password: p, cipher: aes-128-gcm}"},
        {"vmess", "{uuid: u, cipher: auto}"},
        {"vless", "{uuid: u}"},
        {"trojan", "{password: p}"},
        {"anytls", "{password: p}"},
        {"tuic", "{token: t}"},
        {"hysteria", "{up: 10, down: 10}"},
        {"ssr", "{password: p, cipher: none, obfs: plain, protocol: origin}"},
        {"snell", "{psk: p}"},
        {"mieru", "{transport: TCP, username: u, password: p}"},
        {"ssh", "{username: u}"},
        {"wireguard", "{private-key: k}"},
        {"masque", "{private-key: k, public-key: k}"},
        {"openvpn", "{username: u, ca: c}"},
        {"rematch", "{target-sub-rule: a}"},
    };
    const bool has_server = !is_one_of(type, {"direct", "reject", "dns", "rematch"});
    auto required = kRequired.find(type);
    return parse_entry({"{name: n, type: " + std::string(type) + "}",
                        has_server ? "{server: s, port: 1}" : "{}",
                        std::string(required == kRequired.end() ? "{}" : required->second),
                        "{" + std::string(rest) + "}"});
}

template <class Options>
Options read_options(std::string_view type, std::string_view rest) {
    const NodeEntry entry = read_node(entry_of(type, rest));
    return dynamic_cast<const Options&>(*std::get<NodeConfig>(entry.node).options);
}

TEST(ReadNode, KnowsEveryKind) {
    for (const ProxyKind* kind : proxy_kinds()) {
        const std::string_view type = kind->node.type;
        if (!type.empty()) EXPECT_EQ(report(entry_of(type, "")), "") << type;
    }
}

TEST(ReadNode, SaysWhatIsWrongWithAnEntry) {
    const struct {
        std::string_view yaml;
        std::string_view report;
    } cases[] = {
        {"{name: n, Type: ss}", "error: missing type"},
        {"{name: n, type: 5}", "error: missing type"},
        {"{name: n, type: SS}", "refused: 'type': unknown proxy type"},
        {"{type: tailscale, tfo: x}",
         "refused: proxy type 'tailscale' is not supported; use 'mesh.tailscale' instead"},
        {"{type: sudoku}", "refused: proxy type 'sudoku' is not supported by this core"},
        {"{type: direct, tlsmirror-opts: {}}",
         "refused: option 'tlsmirror-opts' is not supported by this core"},
        {"{type: direct}", "error: '' has unset fields: name"},
        {"{type: ss, name: n}", "error: '' has unset fields: cipher, password, port, server"},
        {"{type: direct, name: n, UDP_over_tcp: 1, Foo_x: 1, smux: true}",
         "smux: it is not a map\nFoo_x: unknown key"},
        {"{type: direct, name: n, smux: {enabled: false, protocol: x, max-streams: 5000000000}}",
         "smux.max-streams: 5000000000 is out of range"},
        {"{type: direct, name: n, smux: {enabled: true, protocol: SMUX}}",
         "error: 'smux.protocol': unknown smux protocol"},
        {"{type: rematch, name: n}",
         "error: rematch requires at least one of target-rematch-name or target-sub-rule"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(report(parse_entry({std::string(c.yaml)})), c.report) << c.yaml;
}

TEST(ReadNode, SaysWhatIsWrongWithOptionsOfAKind) {
    const struct {
        std::string_view type;
        std::string_view rest;
        std::string_view report;
    } cases[] = {
        // Shadowsocks and its plugins.
        {"ss", "shadow-tls-opts: {}, jls-opts: {username: a}",
         "jls-opts: this type does not use JLS"},
        {"ss", "plugin-opts: [1]", "error: 'plugin-opts' expected a map, got 'slice'"},
        {"ss", "plugin: kcptun",
         "refused: shadowsocks plugin 'kcptun' is not supported by this core"},
        {"ss", "plugin: Obfs", "refused: 'plugin': unknown shadowsocks plugin"},
        {"ss", "plugin: obfs", "error: 'plugin-opts.mode': obfs mode error"},
        {"ss", "plugin: v2ray-plugin", "error: 'plugin-opts.mode': obfs mode error"},
        {"ss", "plugin: gost-plugin, plugin-opts: {tls: maybe}",
         "error: initialize gost-plugin error: 'plugin-opts.tls' expected type 'bool', got "
         "unconvertible type 'string'"},
        {"ss", "plugin: shadow-tls, plugin-opts: {version: 2}",
         "error: 'plugin-opts' has unset fields: host"},
        {"ss", "plugin: shadow-tls, plugin-opts: {host: h, version: 0}",
         "refused: 'version': shadow-tls version error"},
        {"ss", "plugin: jls, plugin-opts: {host: h, username: u}",
         "error: jls: host, username and password are required"},

        // TLS and what hides it.
        {"vless", "ech-opts: {enable: false, config: '!'}", ""},
        {"vless", "ech-opts: {enable: true, config: '!'}",
         "error: base64 decode ech config string failed"},
        {"vless", "reality-opts: [1]", "error: 'reality-opts' expected a map, got 'slice'"},
        {"vless", "reality-opts: {short-id: x}",
         "error: 'reality-opts' has unset fields: public-key"},
        {"vless", "reality-opts: {public-key: '', short-id: x}", ""},
        {"vless", "reality-opts: {public-key: AAAA}", "error: invalid REALITY public key"},
        {"vless",
         "reality-opts: {public-key: AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA, short-id: abc}",
         "error: invalid REALITY short ID"},
        {"vless", "jls-opts: {username: u}", "error: jls: username and password are required"},
        {"vless", "shadow-tls-opts: {version: 4}",
         "refused: 'shadow-tls-opts.version': unknown protocol version"},
        {"vless", "client-fingerprint: randomized",
         "client-fingerprint `randomized` is deprecated and is treated as `random`"},
        {"socks5", "alpn: [], ech-opts: 5", "ech-opts: socks5 and http nodes dial plain TLS"},

        // Transports.
        {"vmess", "network: KCP", "refused: network 'kcp' is not supported by this core"},
        {"vmess", "network: tcp, mkcp-opts: {a: 1}, ws-opts: 5", ""},
        {"vless", "mkcp-opts: {a: 1}", "mkcp-opts: unknown key"},
        {"trojan", "tls: true, ws-path: /a, ws-headers: {}",
         "ws-path: it was removed. WebSocket uses ws-opts.path\ntls: unknown key"},
        {"vless", "network: xhttp, xhttp-opts: {x-padding-bytes: [1]}",
         "error: 'xhttp-opts.x-padding-bytes' expected type 'string', got unconvertible type "
         "'slice'"},
        {"vless", "network: xhttp, xhttp-opts: {download-settings: {tlsmirror-opts: {}}}",
         "refused: option 'download-settings.tlsmirror-opts' is not supported by this core"},
        {"vless",
         "network: xhttp, xhttp-opts: {download-settings: {client-fingerprint: chrome_pq}}",
         "download-settings.client-fingerprint `chrome_pq` is deprecated and is treated as "
         "`chrome`"},

        // One kind each.
        {"vmess", "alterId: -1", "alterid: -1 is out of range"},
        {"trojan", "ss-opts: a", "error: 'ss-opts' expected a map, got 'string'"},
        {"hysteria2", "port: 0", "error: hysteria2: either 'port' or 'ports' must be set"},
        {"hysteria2", "realm-opts: {enable: true}", "error: realm-opts: server-url is required"},
        {"hysteria2", "reality-opts: {a: 1}, handshake-timeout: -1",
         "reality-opts: this type does not use REALITY\nhandshake-timeout: -1 is out of range"},
        {"hysteria", "port: 0", "refused: hysteria: either 'port' or 'ports' must be set"},
        {"tuic", "token: '', uuid: u",
         "refused: tuic: either 'token' or both 'uuid' and 'password' must be set"},
        {"gost-relay", "port: 0", "error: gost-relay requires a valid server and port"},
        {"gost-relay", "ech-opts: {}", "ech-opts: unknown key"},
        {"http", "headers: 5", "error: 'headers' expected a map, got 'int'"},
        {"mieru", "port: 0", "error: mieru: either 'port' or 'port-range' must be set"},
        {"shadowquic", "zero-rtt: false", ""},
        {"shadowquic", "zero-rtt: true", "zero-rtt: this core does not resume JLS sessions"},
        {"snell", "version: 4, mode: m", "mode: only snell version 6 reads it"},
        {"naive", "alpn: [h2], client-fingerprint: chrome_pq",
         "alpn: NaiveProxy negotiates h2 or h3 itself\nclient-fingerprint: NaiveProxy always "
         "sends Chrome's hello"},
        {"naive", "certificate: ''", "refused: option 'certificate' is not supported on naive"},
        {"naive", "quic-congestion-control: BBR",
         "error: 'quic-congestion-control': unknown quic congestion control"},
        {"naive", "udp-over-tcp-version: 256",
         "error: 'udp-over-tcp-version': unknown udp over tcp protocol version"},

        // Tunnels.
        {"masque", "handshake-timeout: -1, server: []",
         "error: masque handshake timeout must be non-negative"},
        {"wireguard", "server: ~", "refused: wireguard: server or peers must be set"},
        {"wireguard", "peers: [{allowed-ips: a}, {port: 1}]",
         "error: missing allowed_ips for peer 1"},
        {"wireguard", "peers: [5]", "error: 'peers[0]' expected a map"},
        {"wireguard", "reserved: [1, 300]",
         "error: 'reserved' expected type 'uint8', got unconvertible type 'int'"},
        {"wireguard", "reserved: '!'", "error: 'reserved': invalid base64"},
        {"wireguard",
         "remote-dns-resolve: true, dns: [1.1.1.1, 'https://a', 'tcp://[::1]:5', b], ip-stack: "
         "{congestion-controller: BBR3}, amnezia-wg-option: {version: 3, rekey-timeout: 1, "
         "disable-cookies: true, random-trailers: true}, foo: 1",
         "foo: unknown key\n"
         "ip-stack.congestion-controller BBR3 is not available, so cubic runs instead\n"
         "amnezia-wg-option rekey-timeout, disable-cookies are not applied\n"
         "amnezia-wg-option random-trailers is applied to handshake messages only, not to "
         "transport messages\n"
         "dns[1], dns[3] skipped: only plain UDP and TCP servers are used"},
        {"openvpn", "server: ' '", "error: openvpn config requires remote host and port"},
        {"openvpn", "proto: udp6",
         "error: 'proto': unsupported openvpn proto, only udp and tcp are supported"},
        {"openvpn", "cipher: BF-CBC", "error: 'cipher': unsupported openvpn cipher"},
        {"openvpn", "auth: SHA-256", "error: 'auth': unsupported openvpn auth"},
        {"openvpn", "ping: -5", "error: openvpn ping interval must be non-negative"},
        {"openvpn", "ca: '', tls-auth: a, tls-crypt: b",
         "error: openvpn tls-auth and tls-crypt are mutually exclusive"},
        {"openvpn", "cert: a, key: ' '",
         "error: openvpn cert and key must both be set when using client certificate auth"},
        {"openvpn", "udp: false", "udp: an OpenVPN node always carries UDP, as in talvok"},

        // What would cost too much.
        {"hysteria2", "max-stream-receive-window: 18446744073709551615, cwnd: -1",
         "cwnd: -1 is out of range\n"
         "max-stream-receive-window: counts as 134217728: 18446744073709551615 is out of bounds"},
        {"hysteria2", "max-stream-receive-window: -1",
         "error: cannot parse 'max-stream-receive-window' as int: value out of range"},
        {"masque", "cwnd: -1", "error: cannot parse 'cwnd' as int: value out of range"},
        {"naive", "insecure-concurrency: -3", ""},
        {"naive", "insecure-concurrency: 65",
         "insecure-concurrency: counts as 64: 65 is out of bounds"},
        {"anytls", "min-idle-session: -1", ""},
        {"tuic", "recv-window: 134217729, heartbeat-interval: 1, max-open-streams: 0",
         "recv-window: counts as 134217728: 134217729 is out of bounds"},
        {"wireguard", "amnezia-wg-option: {version: 3, jmax: 1281}",
         "amnezia-wg-option.jmax: counts as 1280: 1281 is out of bounds"},
        {"wireguard", "amnezia-wg-option: {jmin: 1281, jmax: 65534}", ""},
        {"vless",
         "network: xhttp, xhttp-opts: {x-padding-bytes: 1 - 900000000, session-length: 16, "
         "sc-max-each-post-bytes: abc}",
         "xhttp-opts.x-padding-bytes: counts as 1-16384: 1 - 900000000 is out of bounds"},
        {"masque", "dns: [1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1]",
         "dns: has 17 entries, of which 16 count"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(report(entry_of(c.type, c.rest)), c.report) << c.type << " " << c.rest;
}

TEST(ReadNode, SettlesWhatTheSettingsMean) {
    auto entry = read_node(parse_entry(
        {"{name: n, type: direct, routing-mark: 4294967297, ip-version: IPv6-Prefer, tfo: 1, "
         "smux: {enabled: true, protocol: yamux, brutal-opts: {enabled: true, up: 8 Mbps}}}"}));
    const auto& node = std::get<NodeConfig>(entry.node);
    EXPECT_EQ(node.name, "n");
    EXPECT_EQ(node.routing_mark, 1u);
    EXPECT_EQ(node.ip_version, IpStrategy::PreferIpv6);
    EXPECT_TRUE(node.tfo);
    EXPECT_EQ(node.mux->protocol, MuxProtocol::Yamux);
    EXPECT_EQ(node.mux->brutal, (BrutalRates{1'000'000, 0}));

    auto ss = read_options<ShadowsocksOptions>(
        "ss",
        "plugin: gost-plugin, plugin-opts: {MODE: websocket, headers: {HOST: [a, b]}, "
        "ech-opts: {enable: true, config: '!'}}, udp-over-tcp-version: 300");
    const auto& plugin = std::get<WebSocketPlugin>(ss.plugin);
    EXPECT_EQ(plugin.tls.server_name, "a");
    EXPECT_EQ(plugin.host.size(), 8u);
    EXPECT_EQ(ss.udp_over_tcp.version, 0);

    auto snell = read_options<SnellOptions>(
        "snell", "client-fingerprint: chrome_psk, obfs-opts: {mode: shadow-tls, host: h}");
    const auto& cover = std::get<NodeTls>(snell.obfuscation);
    EXPECT_EQ(cover.shadow_tls->version, 2);
    EXPECT_EQ(cover.hello, "chrome");
    EXPECT_THAT(*cover.alpn, ElementsAre("h2", "http/1.1"));

    using VmessDatagrams = VmessOptions::Datagrams;
    EXPECT_EQ(read_options<VmessOptions>("vmess", "packet-addr: 1").datagrams,
              VmessDatagrams::PacketAddress);
    EXPECT_EQ(
        read_options<VmessOptions>("vmess", "packet-addr: 1, packet-encoding: xudp").datagrams,
        VmessDatagrams::Xudp);
    using VlessDatagrams = VlessOptions::Datagrams;
    EXPECT_EQ(read_options<VlessOptions>("vless", "").datagrams, VlessDatagrams::Xudp);
    EXPECT_EQ(read_options<VlessOptions>("vless", "packet-addr: 1").datagrams,
              VlessDatagrams::PacketAddress);

    auto wireguard = read_options<WireGuardOptions>(
        "wireguard",
        "reserved: AQID, peers: [{allowed-ips: a}, {allowed-ips: b, reserved: 7}], "
        "remote-dns-resolve: true, dns: 'https://a'");
    EXPECT_THAT(wireguard.peers.at(0).reserved, ElementsAre(1, 2, 3));
    EXPECT_THAT(wireguard.peers.at(1).reserved, ElementsAre(7));
    EXPECT_TRUE(wireguard.dns && wireguard.dns->empty());

    auto openvpn = read_options<OpenVpnOptions>(
        "openvpn",
        "proto: TCP4-Client, cipher: ' aes-cbc ', auth: sha-1, key-direction: 1, "
        "data-ciphers: 'A:B'");
    EXPECT_EQ(openvpn.network, Network::Tcp);
    EXPECT_EQ(openvpn.cipher, "AES-128-CBC");
    EXPECT_EQ(openvpn.auth, "SHA1");
    EXPECT_EQ(openvpn.key_direction, 1);
    EXPECT_THAT(openvpn.data_ciphers, ElementsAre("A", "B"));
}

TEST(BuildNode, RefusesWhatCouldServeNoConnection) {
    const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
        {"ss", "cipher: chacha20, password: ''", "missing password"},
        {"ss", "cipher: xchacha20, password: ''", "missing password"},
        {"ss", "cipher: none, password: ''", ""},
        {"ss", "cipher: aes-128-cfb, password: ''", ""},
        {"wireguard", "amnezia-wg-option: {jmax: 65535}",
         "amnezia-wg-option: jmax 65535 should be smaller than 65535"},
    };
    for (const auto& [type, rest, reason] : cases) {
        const NodeEntry entry = read_node(entry_of(type, rest));
        const auto built = build_node(std::get<NodeConfig>(entry.node), testing::plain_supplies());
        EXPECT_EQ(built ? "" : built.error().text(), reason) << type << " " << rest;
    }
}

// Trojan has no switch for TLS: both ways of its requests must have it all the same.
TEST(ReadNode, TakesDownloadSettingsFromTheNode) {
    auto trojan = read_options<TrojanOptions>("trojan", R"(
        network: xhttp, sni: a, alpn: [h2], jls-opts: {username: u, password: p},
        xhttp-opts: {path: /p, host: h, download-settings:
            {port: 2, host: '', jls-opts: {}, alpn: []}})");
    const auto& xhttp = std::get<XhttpSettings>(trojan.transport);
    NodeTls expected = trojan.tls;
    expected.jls.reset();
    expected.alpn.emplace();
    EXPECT_TRUE(xhttp.download->tls.enabled);
    EXPECT_EQ(xhttp.download->tls, expected);
    EXPECT_EQ(xhttp.download->server.server, "s");
    EXPECT_EQ(xhttp.download->server.port, 2);
    EXPECT_EQ(xhttp.download->target.path, "/p");
    EXPECT_EQ(xhttp.download->target.host, "");
}

TEST(BuildNode, CarriesDatagramsWhereTheEntrySaysSo) {
    const std::string key = std::string(42, 'B') + "A=";
    const struct {
        std::string_view type;
        std::string rest = "";
        bool always = false;  // whatever the entry says
    } cases[] = {
        {"ss"},
        {"ssr"},
        {"snell", "version: 4"},
        {"anytls"},
        {"vmess"},
        {"vless"},
        {"trojan"},
        {"mieru"},
        {"socks5"},
        {"wireguard", "ip: 10.0.0.2, private-key: " + key + ", public-key: " + key},
        {"vless", "smux: {enabled: true, only-tcp: true}"},
        {"vless", "smux: {enabled: true}", true},
        {"direct", "", true},
    };
    NodeSupplies supplies = testing::plain_supplies();
    supplies.tls = make_tls_connectors(TrustStore::with({}), nullptr);
    for (const auto& [type, rest, always] : cases)
        for (const bool udp : {false, true}) {
            const auto separator = rest.empty() ? "" : ", ";
            const NodeEntry entry =
                read_node(entry_of(type, rest + separator + (udp ? "udp: true" : "")));
            const auto node = build_node(std::get<NodeConfig>(entry.node), supplies);
            ASSERT_TRUE(node) << type << ": " << node.error().text();
            EXPECT_EQ((*node)->node_info().udp, udp || always) << type << " " << rest;
        }
}

}  // namespace
}  // namespace torvale
