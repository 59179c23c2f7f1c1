#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/address.h"
#include "rules/rule_line.h"

namespace torvale {

// One server of a profile's DNS lists, as read from "https://1.1.1.1/dns-query#node&h3=true".
struct DnsUpstream {
    enum class Kind : uint8_t { Udp, Tcp, Tls, Https, Http, Quic, System, Dhcp, ResponseCode };

    Kind kind = Kind::Udp;
    std::string host;  // without brackets; of DHCP the interface, of a response code its name
    uint16_t port = 0;
    std::string path;
    std::string user_info;
    std::vector<std::pair<std::string, std::string>> parameters;  // each name once
    std::optional<std::string> outbound;                          // the part without "="
    std::string text;                                             // as written

    // The same text for the same server, however it is written.
    std::string server_key() const;
};

struct DnsPolicyEntry {
    enum class Match : uint8_t { Domain, GeoSite, RuleSet };

    Match match = Match::Domain;
    std::string name;  // a domain pattern, a GeoSite code or the name of a rule set
    std::shared_ptr<const std::vector<DnsUpstream>> upstreams;  // one list for all names of a key
};

// Answers from the main servers that look wrong give way to those of the fallback.
struct DnsFallbackFilter {
    bool geoip = false;
    std::string geoip_code;
    std::vector<std::string> geosite;
    std::vector<std::string> domains;
    std::vector<IpNetwork> networks;
};

struct FakeIpSettings {
    enum class FilterMode : uint8_t { Blacklist, Whitelist, Rule };

    std::optional<IpNetwork> range;
    std::optional<IpNetwork> range6;
    std::vector<std::string> filter;
    FilterMode filter_mode = FilterMode::Blacklist;
    std::vector<RuleLine> filter_rules;  // of the mode `Rule`; targets are fake-ip and real-ip
    uint32_t ttl = 1;
};

// The `dns` section of a profile.
struct DnsConfig {
    enum class Mode : uint8_t { Normal, FakeIp, RedirHost };

    bool enable = false;
    std::string listen;
    uint32_t listen_routing_mark = 0;
    bool ipv6 = false;
    uint32_t ipv6_timeout = 0;  // milliseconds
    bool prefer_h3 = false;
    bool use_hosts = false;
    bool use_system_hosts = false;
    bool respect_rules = false;
    bool direct_follows_policy = false;
    bool fallback_lazy_query = false;
    bool arc_cache = false;
    int32_t cache_size = 0;  // 0: the default
    Mode mode = Mode::RedirHost;
    FakeIpSettings fake_ip;

    std::vector<DnsUpstream> nameserver;
    std::vector<DnsUpstream> fallback;
    std::vector<DnsUpstream> proxy_server_nameserver;
    std::vector<DnsUpstream> direct_nameserver;
    std::vector<DnsUpstream> default_nameserver;
    std::vector<DnsPolicyEntry> nameserver_policy;
    std::vector<DnsPolicyEntry> proxy_server_nameserver_policy;
    DnsFallbackFilter fallback_filter;
};

struct HostAlias {
    std::string name;
};
struct HostOwnAddress {};  // the one in the local network
struct HostScript {
    std::string name;
};

// One name of the profile's `hosts`; "*" and "+" may stand for its first labels.
struct HostsRecord {
    std::string name;  // as written
    std::variant<std::vector<IpAddress>, HostAlias, HostOwnAddress, HostScript> value;
};

}  // namespace torvale
