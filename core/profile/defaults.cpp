#include "profile/defaults.h"

#include "yaml/document.h"

namespace torvale {
namespace {

// The order of the keys is the order in which a profile is shown.
constexpr std::string_view kDefaults = R"(
general:
  port: 0
  socks-port: 0
  redir-port: 0
  tproxy-port: 0
  mixed-port: 0
  authentication: []
  skip-auth-prefixes:
  allow-lan: false
  bind-address: '*'
  lan-allowed-ips: [0.0.0.0/0, '::/0']
  lan-disallowed-ips:
  mode: rule
  unified-delay: false
  log-level: info
  ipv6: true
  external-controller: ''
  secret: ''
  interface-name: ''
  routing-mark: 0
  geo-auto-update: false
  geo-update-interval: 24
  tcp-concurrent: false
  find-process-mode: strict
  global-ua: zemra.ostra/1.10.0
  keep-alive-idle: 0
  keep-alive-interval: 0
  disable-keep-alive: false
  memory-watchdog: false
  memory-limit: 0
  memory-safety-margin: 0
  memory-report-only: false
  proxy-providers:
  rule-providers:
  sub-rules:
dns:
  enable: false
  prefer-h3: false
  ipv6: false
  ipv6-timeout: 100
  use-hosts: true
  use-system-hosts: true
  respect-rules: false
  nameserver: ['https://1.1.1.1/dns-query', 'tls://8.8.8.8:853']
  fallback:
  fallback-filter: {geoip: false, geoip-code: '', ipcidr: [], domain: , geosite: []}
  fallback-lazy-query: false
  listen: ''
  listen-routing-mark: 0
  enhanced-mode: redir-host
  fake-ip-range: 198.18.0.1/16
  fake-ip-range6: ''
  fake-ip-filter: [network-test.debian.org, connectivity-check.ubuntu.com, nmcheck.gnome.org]
  fake-ip-filter-mode: blacklist
  fake-ip-ttl: 1
  default-nameserver: [1.1.1.1, 8.8.8.8, 1.0.0.1, 8.8.4.4]
  cache-algorithm: ''
  cache-max-size: 0
  nameserver-policy:
  proxy-server-nameserver:
  proxy-server-nameserver-policy:
  direct-nameserver:
  direct-nameserver-follow-policy: false
tun:
  enable: false
  device: ''
  dns-mode: ''
  dns-hijack: ['0.0.0.0:53']
  auto-route: true
  auto-detect-interface: true
sniffer:
  enable: false
  override-destination: true
  sniffing:
  force-domain: []
  skip-src-address:
  skip-dst-address:
  skip-domain: []
  port-whitelist: []
  force-dns-mapping: true
  parse-pure-ip: true
  sniff: {}
ntp:
  enable: false
  server: pool.ntp.org
  port: 123
  interval: 30
  dialer-proxy: ''
  write-to-system: false
geox-url: {}
profile:
  store-selected: true
  store-fake-ip: false
experimental:
  dialer-ip4p-convert: false
tls:
  certificate: ''
  private-key: ''
  client-auth-type: ''
  client-auth-cert: ''
  ech-key: ''
  custom-certifactes:
mitm:
  enable: false
  hostname:
  skip-server-cert-verify: false
  url-rewrite:
  header-rewrite:
  body-rewrite:
  map-local:
  script:
  h2: false
  limits: {}
)";

YamlMapping load_sections() {
    YamlMapping sections = load_yaml(kDefaults).value().root;
    sections.set("geox-url", geo_urls_under(GEO_DATABASES_URL));
    return sections;
}

}  // namespace

YamlMapping geo_urls_under(const std::string& folder) {
    const auto url_of = [&](const char* file) {
        return folder.empty() ? folder : folder + "/" + file;
    };
    return {{"mmdb", url_of("geoip.ostradb")},
            {"asn", url_of("GeoLite2-ASN.mmdb")},
            {"geosite", url_of("geosite.dat")}};
}

const YamlMapping& default_section(std::string_view name) {
    static const YamlMapping sections = load_sections();
    static const YamlMapping none;
    const YamlValue* section = sections.find(name);
    return section ? *section->mapping() : none;
}

YamlMapping merge_over_defaults(const YamlMapping& defaults, const YamlMapping& user) {
    YamlMapping merged = defaults;
    for (const auto& [key, value] : user) {
        const YamlValue* old = merged.find(key);
        if (old && value.is_null() && !old->is_null() && !old->sequence()) continue;
        if (old && old->mapping() && value.mapping()) {
            merged.set(key, merge_over_defaults(*old->mapping(), *value.mapping()));
        } else {
            merged.set(key, value);
        }
    }
    return merged;
}

}  // namespace torvale
