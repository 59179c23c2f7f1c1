#include "profile/key_table.h"

#include <algorithm>

#include "options/notes.h"
#include "options/values.h"

namespace torvale {
namespace {

// Keys stand as words between spaces.
struct Section {
    std::string_view path;
    std::string_view read;
    std::string_view unsupported = {};
    std::string_view without_effect = {};
};

constexpr Section kSections[] = {
    {.path = "",
     .read = "mixed-port port socks-port allow-lan authentication skip-auth-prefixes mode "
             "log-level ipv6 unified-delay tcp-concurrent find-process-mode interface-name "
             "routing-mark keep-alive-idle keep-alive-interval disable-keep-alive global-ua "
             "proxies proxy-groups proxy-providers rule-providers rules dns tun sniffer hosts "
             "geox-url geo-auto-update geo-update-interval profile mitm redir-port tproxy-port "
             "sub-rules ntp mesh tls experimental external-controller secret "
             "external-controller-cors bind-address lan-allowed-ips lan-disallowed-ips listeners "
             "tunnels ss-config vmess-config tuic-server memory-watchdog memory-limit "
             "memory-safety-margin memory-report-only",
     .unsupported =
         "iptables zemra-for-android inbound-tfo inbound-mptcp external-controller-pipe "
         "external-controller-unix external-controller-tls external-controller-routing-mark "
         "external-ui external-ui-url external-ui-name external-doh-server "
         "global-client-fingerprint lgbm-auto-update lgbm-update-interval lgbm-url",
     .without_effect = "geodata-mode geodata-loader geosite-matcher etag-support"},
    {.path = "dns",
     .read = "enable enhanced-mode nameserver default-nameserver nameserver-policy "
             "proxy-server-nameserver direct-nameserver direct-nameserver-follow-policy use-hosts "
             "use-system-hosts append-system respect-rules fake-ip-range fake-ip-filter "
             "fake-ip-filter-mode fake-ip-ttl ipv6 fallback fallback-lazy-query fallback-filter "
             "ipv6-timeout prefer-h3 cache-algorithm cache-max-size fake-ip-range6 "
             "proxy-server-nameserver-policy listen listen-routing-mark"},
    {.path = "dns.fallback-filter", .read = "geoip geoip-code geosite ipcidr domain"},
    {.path = "tun",
     .read = "enable device auto-route auto-detect-interface dns-hijack route-address "
             "route-exclude-address strict-route mtu congestion-controller udp-timeout "
             "disable-icmp-forwarding gso include-interface exclude-interface include-uid "
             "exclude-uid exclude-src-port exclude-dst-port inet4-route-address "
             "inet6-route-address inet4-route-exclude-address inet6-route-exclude-address",
     .unsupported =
         "dns-mode inet6-address iproute2-table-index iproute2-rule-index auto-redirect "
         "auto-redirect-input-mark auto-redirect-output-mark "
         "auto-redirect-iproute2-fallback-rule-index loopback-address route-address-set "
         "route-exclude-address-set include-uid-range exclude-uid-range exclude-src-port-range "
         "exclude-dst-port-range include-android-user include-package exclude-package "
         "include-mac-address exclude-mac-address endpoint-independent-nat icmp-timeout "
         "file-descriptor",
     .without_effect = "stack gso-max-size recvmsgx sendmsgx processors-per-channel"},
    {.path = "sniffer",
     .read = "enable sniff override-destination force-domain skip-domain sniffing port-whitelist "
             "force-dns-mapping parse-pure-ip skip-src-address skip-dst-address"},
    {.path = "ntp", .read = "enable server port interval dialer-proxy write-to-system"},
    {.path = "mesh", .read = "tailscale"},
    {.path = "mesh.tailscale",
     .read = "enable hostname auth-key control-url state-dir ephemeral accept-routes exit-node "
             "exit-node-allow-lan-access dialer-proxy interface-name routing-mark"},
    {.path = "geox-url", .read = "mmdb asn geosite", .without_effect = "geoip"},
    {.path = "profile",
     .read = "store-fake-ip store-selected",
     .unsupported = "smart-collector-size"},
    {.path = "tls",
     .read = "certificate private-key client-auth-type client-auth-cert ech-key custom-certifactes "
             "custom-certificates"},
    {.path = "mitm",
     .read = "enable hostname hostname-disabled skip-server-cert-verify "
             "skip-server-cert-verify-hostname client-source-address auto-quic-block url-rewrite "
             "header-rewrite body-rewrite map-local request-body-mock script decrypt-tls "
             "ca-fingerprint h2 limits modules module-policy module-language"},
    {.path = "experimental",
     .read = "dialer-ip4p-convert fingerprints quic-go-disable-gso quic-go-disable-ecn"},
};

bool is_among(std::string_view words, std::string_view key) {
    if (key.empty() || key.contains(' ')) return false;
    for (size_t at = words.find(key); at != words.npos; at = words.find(key, at + 1)) {
        const size_t end = at + key.size();
        if ((at == 0 || words[at - 1] == ' ') && (end == words.size() || words[end] == ' '))
            return true;
    }
    return false;
}

const Section* find_section(std::string_view path) {
    auto found = std::ranges::find(kSections, path, &Section::path);
    return found == std::end(kSections) ? nullptr : found;
}

std::string join(std::string_view section, std::string_view key) {
    std::string path(section);
    if (!section.empty()) path += '.';
    return path.append(key);
}

YamlMapping prune(std::string_view section, const YamlMapping& mapping, const AnchorTree& anchors) {
    if (!find_section(section)) return mapping;
    YamlMapping kept;
    for (const auto& [key, value] : mapping) {
        auto inside = anchors.below.find(key);
        if (inside == anchors.below.end()) {
            kept.add(key, value);
        } else if (class_of_key(section, key)) {
            kept.add(key, value.mapping()
                              ? prune(join(section, key), *value.mapping(), *inside->second)
                              : value);
        }
    }
    return kept;
}

}  // namespace

std::optional<KeyClass> class_of_key(std::string_view section, std::string_view key) {
    const Section* table = find_section(section);
    if (!table) return {};
    if (is_among(table->read, key)) return KeyClass::Read;
    if (is_among(table->unsupported, key)) return KeyClass::Unsupported;
    if (is_among(table->without_effect, key)) return KeyClass::WithoutEffect;
    return {};
}

std::optional<KeyClass> check_key(std::vector<ProfileWarning>& warnings, std::string_view section,
                                  std::string_view key, const YamlValue& value) {
    const auto key_class = class_of_key(section, key);
    std::string path = join(section, key);
    if (!key_class) {
        warnings.push_back({.level = ProfileWarning::Level::Info,
                            .code = std::string(kUnknownKey),
                            .path = std::move(path),
                            .message = "unknown key"});
    } else if (key_class == KeyClass::Unsupported && is_set(value)) {
        std::string_view message = kUnsupportedKey;
        if (path == "global-client-fingerprint")
            message = "key was removed and is ignored; set client-fingerprint on each node instead";
        warnings.push_back({.level = ProfileWarning::Level::Info,
                            .code = "unsupported_key",
                            .path = path,
                            .message = std::string(message),
                            .key = path});
    }
    return key_class;
}

void check_section_keys(std::vector<ProfileWarning>& warnings, std::string_view section,
                        const YamlMapping& mapping) {
    for (const auto& [key, value] : mapping) {
        // The reader of the device's settings says more about them.
        const bool told_later = section == "tun" && class_of_key(section, key);
        if (!told_later) check_key(warnings, section, key, value);
    }
    for (const Section& inner : kSections) {
        if (section.empty() || !inner.path.starts_with(join(section, ""))) continue;
        const YamlValue* below = mapping.find(inner.path.substr(section.size() + 1));
        if (below && below->mapping()) check_section_keys(warnings, inner.path, *below->mapping());
    }
}

YamlMapping without_templates(const YamlMapping& root, const AnchorTree& anchors) {
    return prune("", root, anchors);
}

}  // namespace torvale
