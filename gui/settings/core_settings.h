/*
 * Holds the core's options as the user chose them, with their defaults, to be stored among the
 * other settings. CoreSettings is the whole: it contains TunSettings and DnsSettings, and the
 * latter a FallbackFilter. Each names its own keys in describe, so the JSON nests as the structs
 * do. Equality reaches through the nesting as well, so a change deep in the DNS part makes the
 * whole unequal and thereby due for saving.
 */
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/setting_words.h"
#include "json/json.h"
#include "settings/service.h"

// What the user set of the core, in the words of its profile. The profile that the GUI writes takes
// none of it: only the switch of the network device and the access for dashboards have an effect.
namespace torvale {

enum class InterfaceNameMode : uint8_t { Clear, Follow, Custom };
enum class ControllerAccess : uint8_t { Closed, Open };
enum class GeneralOverride : uint8_t { TestUrl, UnifiedDelay, TcpConcurrent, Ipv6 };
enum class DnsAnswers : uint8_t { Normal, FakeIp, RedirHost, Hosts };
enum class CacheAlgorithm : uint8_t { Lru, Arc };
enum class FakeIpFilterMode : uint8_t { Blacklist, Whitelist, Rule };

constexpr std::array<std::string_view, 3> words(InterfaceNameMode) {
    return {"clear", "follow", "custom"};
}
// The words here are values of the setting rather than names for it. Open stands for a loopback
// address, which only programs on this computer can reach, at port 9090. Another address or port
// would need an enumerator of its own, as the type has no room for free text.
constexpr std::array<std::string_view, 2> words(ControllerAccess) {
    return {"", "127.0.0.1:9090"};  // the address that dashboards connect to
}
// Each word is also a key that CoreSettings::describe uses, so the list of overrides names
// settings by their own keys. Renaming one there calls for the same change here.
constexpr std::array<std::string_view, 4> words(GeneralOverride) {
    return {"test-url", "unified-delay", "tcp-concurrent", "ipv6"};
}
constexpr std::array<std::string_view, 4> words(DnsAnswers) {
    return {"normal", "fake-ip", "redir-host", "hosts"};
}
constexpr std::array<std::string_view, 2> words(CacheAlgorithm) {
    return {"lru", "arc"};
}
constexpr std::array<std::string_view, 3> words(FakeIpFilterMode) {
    return {"blacklist", "whitelist", "rule"};
}

// The lists start empty and geoip starts off, so a new filter names nothing.
struct FallbackFilter {
    bool geoip = false;
    std::string geoip_code;
    std::vector<std::string> geosite;
    std::vector<std::string> ipcidr;
    std::vector<std::string> domain;

    bool operator==(const FallbackFilter&) const = default;

    void describe(json::Record& record) {
        record.or_default("geoip", geoip);
        record.or_default("geoip-code", geoip_code);
        record.or_default("geosite", geosite);
        record.or_default("ipcidr", ipcidr);
        record.or_default("domain", domain);
    }
};

// The switch is one member among the others: while it's off, the rest keep their values and are
// stored all the same.
struct DnsSettings {
    bool enable = false;
    std::string listen;
    int64_t listen_routing_mark = 0;
    bool prefer_h3 = false;
    bool use_hosts = true;
    bool use_system_hosts = true;
    bool respect_rules = false;
    bool ipv6 = false;
    int64_t ipv6_timeout = 100;  // milliseconds
    CacheAlgorithm cache_algorithm = CacheAlgorithm::Lru;
    int64_t cache_max_size = 4096;
    // Plain IP addresses, so none of these servers needs a lookup before it can be asked.
    std::vector<std::string> default_nameserver = {"114.114.114.114", "223.5.5.5", "8.8.8.8",
                                                   "1.0.0.1"};
    // The default isn't FakeIp, though the members for fake addresses below are filled in already
    // and so are ready for a change of mode.
    DnsAnswers enhanced_mode = DnsAnswers::RedirHost;
    std::string fake_ip_range = "198.18.0.1/16";
    std::string fake_ip_range6;
    // By these names systems find out whether they are online.
    std::vector<std::string> fake_ip_filter = {"network-test.debian.org", "nmcheck.gnome.org",
                                               "connectivity-check.ubuntu.com"};
    FakeIpFilterMode fake_ip_filter_mode = FakeIpFilterMode::Blacklist;
    // DNS counts this in seconds, so whoever asked should soon ask again instead of holding on to
    // a fake address.
    int64_t fake_ip_ttl = 1;
    // A map sorts by key, so the order in which the user entered the policies is not kept. Nor can
    // one key have two entries.
    std::map<std::string, std::string> nameserver_policy;
    // Not an address but a word, unlike the entries of default_nameserver.
    std::vector<std::string> nameserver = {"system"};
    std::vector<std::string> fallback;
    bool fallback_lazy_query = false;
    std::vector<std::string> proxy_server_nameserver;
    std::map<std::string, std::string> proxy_server_nameserver_policy;
    std::vector<std::string> direct_nameserver;
    bool direct_nameserver_follow_policy = false;
    FallbackFilter fallback_filter;

    bool operator==(const DnsSettings&) const = default;

    // Throughout this file a key is its member's name with hyphens for underscores, whereas
    // AppSettings stores its keys in camel case.
    void describe(json::Record& record) {
        record.or_default("enable", enable);
        record.or_default("listen", listen);
        record.or_default("listen-routing-mark", listen_routing_mark);
        record.or_default("prefer-h3", prefer_h3);
        record.or_default("use-hosts", use_hosts);
        record.or_default("use-system-hosts", use_system_hosts);
        record.or_default("respect-rules", respect_rules);
        record.or_default("ipv6", ipv6);
        record.or_default("ipv6-timeout", ipv6_timeout);
        record.or_default("cache-algorithm", cache_algorithm);
        record.or_default("cache-max-size", cache_max_size);
        record.or_default("default-nameserver", default_nameserver);
        record.or_default("enhanced-mode", enhanced_mode);
        record.or_default("fake-ip-range", fake_ip_range);
        record.or_default("fake-ip-range6", fake_ip_range6);
        record.or_default("fake-ip-filter", fake_ip_filter);
        record.or_default("fake-ip-filter-mode", fake_ip_filter_mode);
        record.or_default("fake-ip-ttl", fake_ip_ttl);
        record.or_default("nameserver-policy", nameserver_policy);
        record.or_default("nameserver", nameserver);
        record.or_default("fallback", fallback);
        record.or_default("fallback-lazy-query", fallback_lazy_query);
        record.or_default("proxy-server-nameserver", proxy_server_nameserver);
        record.or_default("proxy-server-nameserver-policy", proxy_server_nameserver_policy);
        record.or_default("direct-nameserver", direct_nameserver);
        record.or_default("direct-nameserver-follow-policy", direct_nameserver_follow_policy);
        record.or_default("fallback-filter", fallback_filter);
    }
};

struct TunSettings {
    bool enable = false;  // the connection switches it on
    std::string device = "quillmont";
    std::vector<std::string> route_address;
    // Bytes in one packet, six times the 1500 that is usual on Ethernet.
    int64_t mtu = 9000;
    std::string congestion_controller = "cubic";
    std::vector<std::string> route_exclude_address;

    bool operator==(const TunSettings&) const = default;

    void describe(json::Record& record) {
        record.or_default("enable", enable);
        record.or_default("device", device);
        record.or_default("route-address", route_address);
        record.or_default("mtu", mtu);
        record.or_default("congestion-controller", congestion_controller);
        record.or_default("route-exclude-address", route_exclude_address);
    }
};

inline constexpr uint16_t kMixedPort = 7890;

struct CoreSettings {
    // The type ends at 65535. The other ports below are wider and could hold 70000, so their type
    // alone doesn't keep them within the range of ports.
    uint16_t mixed_port = kMixedPort;
    int64_t socks_port = 0;
    int64_t port = 0;
    int64_t redir_port = 0;
    int64_t tproxy_port = 0;
    TunnelMode mode = TunnelMode::Rule;
    bool allow_lan = false;
    LogLevel log_level = LogLevel::Silent;
    bool ipv6 = false;
    FindProcessMode find_process_mode = FindProcessMode::Strict;
    InterfaceNameMode interface_name_mode = InterfaceNameMode::Clear;
    // Kept whatever the mode above is: nothing here clears it when the mode leaves Custom.
    std::string interface_name;
    int64_t keep_alive_interval = 30;  // seconds
    int64_t keep_alive_idle = 15;
    bool disable_keep_alive = false;
    int64_t routing_mark = 0;
    bool unified_delay = true;
    bool tcp_concurrent = true;
    TunSettings tun;
    DnsSettings dns;
    std::optional<std::string> global_ua;
    ControllerAccess external_controller = ControllerAccess::Closed;
    // Follows external_controller whenever the preferences are opened: cleared when that is
    // Closed, made of 32 random letters and digits when it's Open and this is empty, and otherwise
    // left as it was. It's saved unsealed, unlike the password for the network's authentication.
    std::string secret;  // that dashboards show
    bool external_controller_cors = true;
    std::map<std::string, std::string> hosts;
    std::string test_url{kEndpointsUrl};
    // Empty at first, so none of the four general settings is marked as an override.
    std::vector<GeneralOverride> general_override_keys;

    bool operator==(const CoreSettings&) const = default;

    void describe(json::Record& record) {
        record.or_default("mixed-port", mixed_port);
        record.or_default("socks-port", socks_port);
        record.or_default("port", port);
        record.or_default("redir-port", redir_port);
        record.or_default("tproxy-port", tproxy_port);
        record.or_default("mode", mode);
        record.or_default("allow-lan", allow_lan);
        record.or_default("log-level", log_level);
        record.or_default("ipv6", ipv6);
        record.or_default("find-process-mode", find_process_mode);
        record.or_default("interface-name-mode", interface_name_mode);
        record.or_default("interface-name", interface_name);
        record.or_default("keep-alive-interval", keep_alive_interval);
        record.or_default("keep-alive-idle", keep_alive_idle);
        record.or_default("disable-keep-alive", disable_keep_alive);
        record.or_default("routing-mark", routing_mark);
        record.or_default("unified-delay", unified_delay);
        record.or_default("tcp-concurrent", tcp_concurrent);
        // This and the DNS settings become objects of their own under one key each, which is why
        // both can have an enable without a clash.
        record.or_default("tun", tun);
        record.or_default("dns", dns);
        record.or_default("global-ua", global_ua);
        record.or_default("external-controller", external_controller);
        record.or_default("secret", secret);
        record.or_default("external-controller-cors", external_controller_cors);
        record.or_default("hosts", hosts);
        record.or_default("test-url", test_url);
        record.or_default("general-override-keys", general_override_keys);
    }
};

}  // namespace torvale
