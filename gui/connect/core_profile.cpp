/*
 * Builds the JSON profile that the core runs with, in a connected and an idle form. The connected
 * form starts as a constant frame parsed into a JSON value; the helpers turn the request into the
 * one proxy, the names that need real addresses and the ordered rules, and the result is written
 * out as one string. The local names and ranges each feed two sections, which keeps those in step.
 */
#include "connect/core_profile.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <string_view>

#include "base/address.h"
#include "json/json.h"

namespace torvale {
namespace {

using json::Value;

// What is the same in every profile.
constexpr std::string_view kFrame = R"({
    "mode": "rule",
    "log-level": "silent",
    "ipv6": true,
    "allow-lan": false,
    "bind-address": "127.0.0.1",
    "mixed-port": 0,
    "external-controller": "",
    "secret": "",
    "geo-auto-update": false,
    "unified-delay": false,
    "profile": {"store-selected": false, "store-fake-ip": false},
    "dns": {
        "enable": true,
        "ipv6": false,
        "enhanced-mode": "fake-ip",
        "fake-ip-range": "198.18.0.1/16",
        "fake-ip-filter": [],
        "nameserver": ["system"],
        "proxy-server-nameserver": ["system"],
        "respect-rules": false
    },
    "tun": {
        "enable": true,
        "auto-route": true,
        "auto-detect-interface": true,
        "strict-route": true,
        "dns-hijack": ["any:53", "tcp://any:53"],
        "route-exclude-address": []
    },
    "proxies": [],
    "proxy-groups": [],
    "rule-providers": {},
    "rules": []
})";

constexpr std::string_view kIdle =
    R"({"mode":"rule","log-level":"silent","allow-lan":false,"bind-address":"127.0.0.1",)"
    R"("mixed-port":0,"external-controller":"","secret":"","geo-auto-update":false,)"
    R"("dns":{"enable":false},"tun":{"enable":false},"proxies":[],"proxy-groups":[],)"
    R"("rules":["MATCH,REJECT"]})";

constexpr std::array<std::string_view, 6> kLocalNames = {
    "+.lan", "+.local", "+.localdomain", "+.home.arpa", "+.internal", "localhost"};
constexpr std::array<std::string_view, 9> kLocalIpv4 = {
    "0.0.0.0/8",     "10.0.0.0/8",     "100.64.0.0/10", "127.0.0.0/8",       "169.254.0.0/16",
    "172.16.0.0/12", "192.168.0.0/16", "224.0.0.0/4",   "255.255.255.255/32"};
constexpr std::array<std::string_view, 4> kLocalIpv6 = {"::1/128", "fc00::/7", "fe80::/10",
                                                        "ff00::/8"};

Value text(std::string_view text) {
    return {std::string(text)};
}

Value list(const auto& texts) {
    Value::Array items;
    for (std::string_view item : texts)
        items.push_back(text(item));
    return {std::move(items)};
}

Value proxy(const ProfileRequest& request) {
    const NodeInfo& node = request.node;
    Value proxy;
    proxy["name"] = text(kNodeName);
    proxy["type"] = text("hysteria2");
    // An index beyond the node's addresses throws here.
    proxy["server"] = text(node.addresses.at(request.address));
    proxy["port"].data = int64_t(node.port);
    // A range of ports comes with an interval, 30 when the node gives none, written as a string: 7
    // becomes "7". The single port stays in the profile too.
    if (node.hop_range) {
        proxy["ports"] = text(*node.hop_range);
        proxy["hop-interval"] = text(std::to_string(node.hop_interval.value_or(30)));
    }
    proxy["password"] = text(request.credential);
    proxy["sni"] = text(node.sni);
    proxy["skip-cert-verify"].data = false;
    if (node.obfuscation) {
        proxy["obfs"] = text(node.obfuscation->type);
        proxy["obfs-password"] = text(node.obfuscation->password);
    }
    // What the node receives is what this computer sends.
    if (node.down_mbps) proxy["up"] = text(fmt::format("{} Mbps", *node.down_mbps));
    // A node with up_mbps of 9 gives "down":"9 Mbps"; a missing speed leaves its key out.
    if (node.up_mbps) proxy["down"] = text(fmt::format("{} Mbps", *node.up_mbps));
    proxy["udp"].data = true;
    return proxy;
}

bool is_name(const std::string& host) {
    return !IpAddress::parse(host);
}

// Their real addresses are needed, as they are reached past the node.
std::vector<std::string> real_names(const ProfileRequest& request) {
    std::vector<std::string> names(kLocalNames.begin(), kLocalNames.end());
    auto add = [&](const std::string& host) {
        // Addresses need no lookup and are skipped; a name given twice, such as an sni that is
        // also a direct host, is kept once, at its first place.
        if (is_name(host) && std::ranges::find(names, host) == names.end()) names.push_back(host);
    };
    std::ranges::for_each(request.node.addresses, add);
    add(request.node.sni);
    std::ranges::for_each(request.direct_hosts, add);
    return names;
}

// The core takes the first rule that matches, so the order here decides: direct hosts and local
// destinations come before the routing, which could otherwise send them to the node.
std::vector<std::string> rules(const ProfileRequest& request) {
    std::vector<std::string> rules;
    for (const std::string& host : request.direct_hosts)
        if (is_name(host)) rules.push_back(fmt::format("DOMAIN,{},DIRECT", host));
    // "+.lan" loses its first two characters and becomes DOMAIN-SUFFIX,lan,DIRECT, while localhost
    // is matched only exactly.
    for (std::string_view name : kLocalNames)
        rules.push_back(name.starts_with("+.")
                            ? fmt::format("DOMAIN-SUFFIX,{},DIRECT", name.substr(2))
                            : fmt::format("DOMAIN,{},DIRECT", name));
    // With no-resolve, a connection known only by name skips these rules rather than causing a DNS
    // lookup.
    for (std::string_view range : kLocalIpv4)
        rules.push_back(fmt::format("IP-CIDR,{},DIRECT,no-resolve", range));
    for (std::string_view range : kLocalIpv6)
        rules.push_back(fmt::format("IP-CIDR6,{},DIRECT,no-resolve", range));
    // Takes the remaining IPv6 destinations to the node before the routing sees them, so it must
    // follow the local IPv6 ranges, which ::/0 contains.
    rules.push_back(fmt::format("IP-CIDR6,::/0,{},no-resolve", kNodeName));
    std::ranges::copy(request.routing.rules, std::back_inserter(rules));
    return rules;
}

}  // namespace

std::string write_profile(const ProfileRequest& request) {
    std::vector<std::string_view> local(kLocalIpv4.begin(), kLocalIpv4.end());
    std::ranges::copy(kLocalIpv6, std::back_inserter(local));

    Value profile = json::read<Value>(kFrame).value();
    profile["dns"]["fake-ip-filter"] = list(real_names(request));
    profile["tun"]["route-exclude-address"] = list(local);
    // The frame has no tls section; it appears only when there is an authority to add.
    if (!request.authority.empty())
        profile["tls"]["custom-certificates"] =
            list(std::array{std::string_view(request.authority)});
    profile["proxies"].data = Value::Array{proxy(request)};
    profile["rule-providers"] = request.routing.rule_providers;
    profile["rules"] = list(rules(request));
    return json::write(profile);
}

std::string write_idle_profile() {
    return std::string(kIdle);
}

}  // namespace torvale
