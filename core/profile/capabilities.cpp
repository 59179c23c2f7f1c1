#include "profile/capabilities.h"

#include "base/text.h"
#include "proxy/catalogue/kinds.h"

namespace torvale {
namespace {

// In the order in which programs show them. UID is missing: profiles can't use it here.
constexpr std::string_view kRuleTypes =
    "DOMAIN DOMAIN-SUFFIX DOMAIN-KEYWORD DOMAIN-REGEX GEOSITE GEOIP SRC-GEOIP IP-CIDR "
    "IP-CIDR6 SRC-IP-CIDR IP-SUFFIX SRC-IP-SUFFIX SRC-PORT DST-PORT IN-PORT PROCESS-NAME "
    "PROCESS-PATH PROCESS-NAME-REGEX PROCESS-PATH-REGEX PROCESS-NAME-WILDCARD "
    "PROCESS-PATH-WILDCARD NETWORK IN-TYPE IN-USER AND OR NOT RULE-SET MATCH SUB-RULE IP-ASN "
    "SRC-IP-ASN DOMAIN-WILDCARD DSCP IN-NAME REMATCH-NAME URL-REGEX USER-AGENT SCRIPT";

}  // namespace

Capabilities core_capabilities() {
    Capabilities core{
        .transports = {"ws", "grpc", "h2", "http", "xhttp", "httpupgrade"},
        .shadowsocks_plugins = {"obfs", "v2ray-plugin", "shadow-tls", "jls", "gost-plugin"}};
    for (const ProxyKind* kind : proxy_kinds())
        if (!kind->node.type.empty()) core.proxy_types.push_back(kind->node.type);
    for (std::string_view type : Split(kRuleTypes, ' '))
        core.rule_types.push_back(type);
    return core;
}

}  // namespace torvale
