#include "proxy/catalogue/share_links.h"

#include <gmock/gmock.h>

#include "base/base64.h"
#include "options/section_reader.h"
#include "proxy/catalogue/read_node.h"
#include "proxy/catalogue/testing.h"
#include "yaml/json.h"

namespace torvale {
namespace {

using testing::ElementsAre;

std::vector<std::string> names_of(const Subscription& subscription) {
    std::vector<std::string> names;
    for (const YamlValue& node : subscription.nodes)
        names.push_back(*node.mapping()->find("name")->text());
    return names;
}

std::string in_base64(std::string_view text, Base64 alphabet = Base64::Standard) {
    return to_base64(as_bytes(text), alphabet);
}

// Every kind with all the options that its links know, in the words that come back.
TEST(ShareLinks, BringNodesThereAndBack) {
    const std::string browser =
        "User-Agent: 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like "
        "Gecko) Chrome/65.0.3325.162 Safari/537.36'";
    const std::string key(43, 'A');
    const std::string vless = "type: vless, server: a.example, port: '1', uuid: u, udp: true, ";
    const std::string nodes[] = {
        "type: ss, server: '2001:db8::1', port: '1', cipher: aes-128-gcm, password: 'p@:/ ü', udp: "
        "true, udp-over-tcp: true, plugin: obfs, plugin-opts: {mode: http, host: 'a+b'}",
        "type: ss, server: a, port: '1', cipher: c, password: p, udp: true, plugin: v2ray-plugin, "
        "plugin-opts: {mode: websocket, host: h, path: '/a;b=c&d%20', tls: true}",
        "type: ssr, server: a, port: '1', cipher: c, password: 'p:ü', obfs: plain, protocol: "
        "origin, udp: true, obfs-param: x/y, protocol-param: '1:2'",
        "type: vmess, server: a, port: '1', uuid: u, udp: true, packet-addr: true, network: grpc, "
        "grpc-opts: {grpc-service-name: s}, alterId: 0, cipher: none",
        "type: vmess, server: a, port: '1', uuid: u, alterId: '4', udp: true, xudp: true, tls: "
        "true, skip-cert-verify: false, cipher: auto, servername: s, network: ws, alpn: [h2, h3], "
        "ws-opts: {path: '/p?a=2&b=1#f', max-early-data: 2048, early-data-header-name: "
        "Sec-WebSocket-Protocol, headers: {Host: h}}",
        vless +
            "tls: true, client-fingerprint: firefox, alpn: [h2], fingerprint: ab, servername: "
            "s, reality-opts: {public-key: " +
            key +
            ", short-id: ab, support-x25519mlkem768: true}, network: tcp, flow: "
            "xtls-rprx-vision, encryption: none",
        vless + "xudp: true, network: ws, ws-opts: {path: /p, headers: {" + browser +
            ", Host: h}, max-early-data: 2048, early-data-header-name: X}",
        vless + "xudp: true, network: ws, ws-opts: {path: /p, headers: {" + browser +
            ", Host: ''}, v2ray-http-upgrade: true, v2ray-http-upgrade-fast-open: true}",
        vless + "xudp: true, network: h2, h2-opts: {path: /p, host: [h]}",
        vless +
            "xudp: true, network: http, http-opts: {path: [/p], method: GET, headers: {Host: "
            "[h]}}",
        vless +
            "xudp: true, network: xhttp, xhttp-opts: {path: /p, host: h, mode: auto, headers: "
            "{a: b}, no-grpc-header: true, x-padding-bytes: 100-1000, session-key: k, "
            "sc-max-each-post-bytes: 1000, sc-min-posts-interval-ms: 10, reuse-settings: "
            "{max-concurrency: 16-32, h-keep-alive-period: 5}, download-settings: {server: b, "
            "port: 2, tls: true, servername: s, client-fingerprint: ios, alpn: [h2], "
            "skip-cert-verify: true, reality-opts: {public-key: " +
            key +
            ", short-id: ab}, path: /d, headers: {c: d}, reuse-settings: {max-connections: "
            "'2'}}}",
        "type: trojan, server: a, port: '1', password: 'p:q', udp: true, skip-cert-verify: true, "
        "sni: s, alpn: [h2], network: ws, ws-opts: {path: /p, headers: {" +
            browser +
            ", Host: h}, v2ray-http-upgrade: true}, client-fingerprint: ios, fingerprint: ab, "
            "reality-opts: {public-key: " +
            key + ", short-id: ab}",
        "type: tuic, server: a, port: '1', udp: true, uuid: u, password: 'p%', "
        "congestion-controller: bbr, alpn: [h3], sni: s, disable-sni: true, udp-relay-mode: quic",
        "type: tuic, server: a, port: '1', udp: true, token: 't:u'",
        "type: hysteria, server: a, port: '1', sni: s, obfs: o, alpn: [hysteria], auth_str: 'a b', "
        "protocol: udp, down: 100 Mbps, up: '10', skip-cert-verify: true",
        "type: hysteria2, server: a, port: '1', ports: '1,2-3', obfs: salamander, "
        "obfs-password: o, sni: s, skip-cert-verify: true, alpn: [h3], fingerprint: ab, down: "
        "'100', up: '10', password: 'abc!def:g'",
        "type: naive, server: a, port: '1', username: u, password: 'p:q', quic: true, headers: {a: "
        "'1', b: '2:3'}, sni: s, insecure-concurrency: 4",
        "type: http, server: a, port: '1', username: u, password: 'p:q', skip-cert-verify: false, "
        "tls: true",
        "type: socks5, server: a, port: '1', username: u, password: p, skip-cert-verify: false, "
        "udp: true",
        "type: anytls, server: a, port: '1', username: p, password: p, sni: s, fingerprint: ab, "
        "skip-cert-verify: true, udp: true",
    };
    for (const std::string& options : nodes) {
        const YamlMapping node = parse_entry({"{name: 'Köln 1 #2', " + options + "}"});
        const std::string link = encode_share_link(node);
        const auto subscription = decode_subscription(link);
        ASSERT_TRUE(subscription) << link;
        EXPECT_EQ(to_json(subscription->nodes.at(0)), to_json(node)) << link;
        const NodeEntry entry = read_node(node);
        EXPECT_TRUE(std::holds_alternative<NodeConfig>(entry.node)) << link;
        EXPECT_EQ(entry.notes.size(), 0u) << link << ": " << entry.notes.at(0).message;
    }
}

// Links as other programs write them. Values are those of the keys that a case names.
TEST(ShareLinks, ReadOldDialects) {
    const struct {
        std::string link;
        std::string json;  // a part of the node
    } cases[] = {
        {"SS://" + in_base64("aes-128-gcm:p:w?~", Base64::UrlSafe) + "@[::1]:1/#a%20%zz",
         R"({"name":"a %zz","type":"ss","server":"::1","port":"1","cipher":"aes-128-gcm","password":"p:w?~")"},
        {"ss://" + in_base64("c:p@1.2.3.4:5") + "#n",
         R"({"name":"n","type":"ss","server":"1.2.3.4","port":"5","cipher":"c","password":"p")"},
        {"socks5h://" + in_base64("user:pa:ss") + "@a:1",
         R"({"name":"a:1","type":"socks5","server":"a","port":"1","username":"user","password":"pa:ss")"},
        {"vmess://" + in_base64(R"({"ps":"ü","add":"a","port":1,"id":"u","net":"http","alpn":""})"),
         R"({"name":"ü","type":"vmess","server":"a","port":1,"uuid":"u","alterId":0)"},
        {"vmess://u@a:1?type=tcp&headerType=HTTP",
         R"({"name":"","type":"vmess","server":"a","port":"1","uuid":"u","udp":true,"xudp":true,"network":"http")"},
        {"vless://u@YWJj:1?security=REALITY&pbk=k&x;y=1&type=httpupgrade&ed=1",
         R"({"name":"","type":"vless","server":"abc","port":"1","uuid":"u","udp":true,"tls":true)"},
        {"hy2://a%40b:c@h?up=5",
         R"({"name":"","type":"hysteria2","server":"h","port":"443","obfs":"")"},
        {"hysteria://h:1?upmbps=100",
         R"({"name":"","type":"hysteria","server":"h","port":"1","sni":"")"},
        {"naive+https://u:p@h", R"({"name":"h:443","type":"naive","server":"h","port":"443")"},
        {"mierus://u:p@h?port=2000&protocol=TCP&port=3000-3010&protocol=UDP",
         R"({"name":"h:2000/TCP","type":"mieru","server":"h","transport":"TCP")"},
    };
    for (const auto& c : cases) {
        const auto subscription = decode_subscription(c.link);
        ASSERT_TRUE(subscription) << c.link;
        EXPECT_THAT(to_json(subscription->nodes.at(0)), testing::StartsWith(c.json)) << c.link;
    }
    const auto realm =
        decode_subscription("hysteria2+realm://u:p%25@h:1,2/room%201@2?stun=a&stun=b&auth=x#n");
    EXPECT_EQ(to_json(*realm->nodes.at(0).mapping()->find("realm-opts")),
              R"({"enable":true,"server-url":"https://h:1","token":"u:p%","realm-id":"room 1@2",)"
              R"("stun-servers":["a","b"]})");
    EXPECT_FALSE(realm->nodes.at(0).mapping()->find("ports"));  // a realm's node can't change them
}

// Some programs escape less, or more, or say less. The node must be of use and lead to its server.
TEST(ShareLinks, KeepWhatNodesNeed) {
    const std::string login = in_base64("aes-128-gcm:p");
    const std::string uuid = "6a4e5c1c-7a0f-4c55-8d1f-1e2b3c4d5e6f";
    const struct {
        std::string link;
        std::string_view part;  // of the node
    } cases[] = {
        {"ss://" + login + "@a:1?plugin=simple-obfs;obfs=http;obfs-host=h#n",
         R"("plugin":"obfs","plugin-opts":{"mode":"http","host":"h"})"},
        {"ss://" + login + "@a:1?plugin=v2ray-plugin;tls;host=x#n",
         R"("plugin-opts":{"mode":"websocket","host":"x","path":"","tls":true})"},
        {"ss://" + in_base64("aes-128-gcm:p@?#/%41@b:1") + "#n",
         R"("server":"b","port":"1","cipher":"aes-128-gcm","password":"p@?#/%41")"},
        {"ss://" + in_base64("aes-128-gcm:ab?~~?") + "@a:1#n", R"("password":"ab?~~?")"},
        {"ss://aes-128-gcm%3Ap@a:1#n", R"("cipher":"aes-128-gcm","password":"p")"},
        {"ss://" + login + "%0A@a:1#n", R"("cipher":"aes-128-gcm","password":"p")"},
        {"http://" + in_base64("u:p") + "%0D%0A@a:1#n", R"("username":"u","password":"p")"},
        {"tuic://" + uuid + "%3Ap@a:1#n", R"("password":"p"})"},
        {"vmess://" + in_base64(R"({"ps":"n","add":"a","port":1,"id":"u","aid":""})"),
         R"("alterId":0)"},
        {"vmess://" + in_base64(R"({"ps":"n","add":"a","port":1,"id":"u","aid":null})"),
         R"("alterId":0)"},
        {"https://a:1/list/b@c", R"("name":"a:1","type":"http","server":"a","port":"1")"},
        {"hy2+realm://a/room@home", R"("server-url":"https://a","realm-id":"room@home")"},
    };
    for (const auto& c : cases) {
        const auto subscription = decode_subscription(c.link);
        ASSERT_TRUE(subscription) << c.link;
        EXPECT_THAT(to_json(subscription->nodes.at(0)), testing::HasSubstr(c.part)) << c.link;
    }
}

// Above all, nothing turns off the check of certificates where links have no word for that.
TEST(ShareLinks, PassOverUnknownParameters) {
    const std::string unknown =
        "&allowInsecure=1&allow_insecure=1&insecure=true&skip-cert-verify=1&peer=s&"
        "amp;sni=s&sni=%#n";
    for (std::string_view link :
         {"vless://u@a:1", "vmess://u@a:1", "tuic://u:p@a:1", "anytls://p@a:1", "http://u:p@a:1"}) {
        const std::string plain = std::string(link) + "?security=tls";
        EXPECT_EQ(to_json(decode_subscription(plain + unknown)->nodes.at(0)),
                  to_json(decode_subscription(plain + "#n")->nodes.at(0)));
    }
}

TEST(ShareLinks, SurviveBadLines) {
    std::string body = "REMARKS=mine\r\n";
    for (int i = 0; i < 1000; ++i)
        body += "trojan://p@a:1#n\r\n";
    const std::string_view bad[] = {
        "ss://a.example#n",
        "vless://u@a:1x",
        "vless://u@:1",
        "vless://%zz@a:1",
        "vmess://e30=",
        "ssr://AAAA",
        "vless://u@a:1?type=ws&ed=x",
        "vless://u@a:1?security=reality",
        "trojan://p@a:1?security=reality",
        "anytls://p@a:1?security=reality&pbk=k",
        "https://u:p@a:1?security=reality&pbk=k",
        "naive+https://u:p@a:1?security=reality&pbk=k",
        "wireguard://k@a:1",
        "mierus://a?port=1",
        "mierus://a?port=x&protocol=TCP&port=1&protocol=TCP",
    };
    for (std::string_view line : bad)
        body += std::string(line) + "\n";
    const auto subscription = decode_subscription(body);
    EXPECT_EQ(subscription->nodes.size(), 1001u);
    std::string faults;
    for (const LinkFault& fault : subscription->faults)
        faults += std::to_string(fault.line) + " " + fault.message + "\n";
    EXPECT_EQ(faults,
              "1002 the link has no port\n"
              "1003 the port is not a number\n"
              "1004 the link has no host\n"
              "1005 the user name or password has a broken escape\n"
              "1006 the node has no name\n"
              "1007 it is no SSR link\n"
              "1008 bad WebSocket max early data size\n"
              "1009 the key of the REALITY server is missing\n"
              "1010 the key of the REALITY server is missing\n"
              "1011 nodes of this kind don't speak REALITY\n"
              "1012 nodes of this kind don't speak REALITY\n"
              "1013 nodes of this kind don't speak REALITY\n"
              "1014 no kind of node has links with \"wireguard\"\n"
              "1015 each port needs its protocol\n"
              "1016 the port is not a number\n");
}

TEST(ShareLinks, GiveEachNodeAName) {
    const std::string body =
        "trojan://p@a:1#A\ntrojan://p@a:1#A\ntrojan://p@a:1#A-01\n"
        "trojan://p@a:1#A\ntrojan://p@a:1\ntrojan://p@a:1";
    for (const std::string& text :
         {body, "\xef\xbb\xbf" + body, in_base64(body).insert(76, "\r\n") + "\n",
          in_base64(body, Base64::UrlSafe)})
        EXPECT_THAT(names_of(*decode_subscription(text)),
                    ElementsAre("A", "A-01", "A-01-01", "A-02", "", "-01"));
    for (std::string_view nothing : {"", "proxies: []", "YWJj", "ss://"})
        EXPECT_EQ(decode_subscription(nothing).error().text(),
                  "convert v2ray subscribe error: format invalid");
}

// What no link can say must not be lost in silence.
TEST(ShareLinks, RefuseWhatTheyCannotSay) {
    for (const char* node : {
             "{type: ss, plugin: shadow-tls}",
             "{type: trojan, network: ws, ws-opts: {v2ray-http-upgrade: true, "
             "v2ray-http-upgrade-fast-open: true}}",
             "{type: trojan, network: xhttp}",
             "{type: hysteria2, realm-opts: {enable: true}}",
             "{type: socks5, tls: true}",
             "{type: vless, jls-opts: {password: a}}",
             "{type: vmess, shadow-tls-opts: {password: a}}",
             "{type: trojan, jls-opts: {password: a}}",
             "{type: anytls, shadow-tls-opts: {password: a}}",
             "{type: wireguard}",
             "{type: ssr, server: '::1'}",
             "{type: vless, server: ''}",
         })
        EXPECT_EQ(encode_share_link(parse_entry({"{name: n, server: a, port: 1}", node})), "")
            << node;
}

}  // namespace
}  // namespace torvale
