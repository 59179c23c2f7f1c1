#include "rules/rule_type.h"

#include <algorithm>

namespace torvale {
namespace {

struct Names {
    std::string_view profile;
    std::string_view listing;
};

constexpr Names kNames[] = {
    // by type
    {"DOMAIN", "Domain"},
    {"DOMAIN-SUFFIX", "DomainSuffix"},
    {"DOMAIN-KEYWORD", "DomainKeyword"},
    {"DOMAIN-REGEX", "DomainRegex"},
    {"DOMAIN-WILDCARD", "DomainWildcard"},
    {"GEOSITE", "GeoSite"},
    {"GEOIP", "GeoIP"},
    {"SRC-GEOIP", "SrcGeoIP"},
    {"IP-ASN", "IPASN"},
    {"SRC-IP-ASN", "SrcIPASN"},
    {"IP-CIDR", "IPCIDR"},
    {"IP-CIDR6", "IPCIDR"},
    {"SRC-IP-CIDR", "SrcIPCIDR"},
    {"IP-SUFFIX", "IPSuffix"},
    {"SRC-IP-SUFFIX", "SrcIPSuffix"},
    {"SRC-PORT", "SrcPort"},
    {"DST-PORT", "DstPort"},
    {"IN-PORT", "InPort"},
    {"DSCP", "DSCP"},
    {"PROCESS-NAME", "ProcessName"},
    {"PROCESS-PATH", "ProcessPath"},
    {"PROCESS-NAME-REGEX", "ProcessNameRegex"},
    {"PROCESS-PATH-REGEX", "ProcessPathRegex"},
    {"PROCESS-NAME-WILDCARD", "ProcessNameWildcard"},
    {"PROCESS-PATH-WILDCARD", "ProcessPathWildcard"},
    {"NETWORK", "Network"},
    {"UID", "Uid"},
    {"IN-TYPE", "InType"},
    {"IN-USER", "InUser"},
    {"IN-NAME", "InName"},
    {"REMATCH-NAME", "RematchName"},
    {"URL-REGEX", "URLRegex"},
    {"USER-AGENT", "UserAgent"},
    {"AND", "AND"},
    {"OR", "OR"},
    {"NOT", "NOT"},
    {"RULE-SET", "RuleSet"},
    {"SUB-RULE", "SubRules"},
    {"SCRIPT", "Script"},
    {"MATCH", "Match"},
};
static_assert(std::size(kNames) == static_cast<size_t>(RuleType::Match) + 1);

RuleType source_form(RuleType type) {
    switch (type) {
        case RuleType::GeoIp:
            return RuleType::SrcGeoIp;
        case RuleType::IpAsn:
            return RuleType::SrcIpAsn;
        case RuleType::IpCidr:
        case RuleType::IpCidr6:
            return RuleType::SrcIpCidr;
        case RuleType::IpSuffix:
            return RuleType::SrcIpSuffix;
        default:
            return type;
    }
}

}  // namespace

std::string_view profile_name(RuleType type) {
    return kNames[static_cast<size_t>(type)].profile;
}

std::string_view listing_name(RuleType type, bool src) {
    return kNames[static_cast<size_t>(src ? source_form(type) : type)].listing;
}

std::optional<RuleType> rule_type_from_name(std::string_view name) {
    auto found = std::ranges::find(kNames, name, &Names::profile);
    if (found == std::end(kNames)) return {};
    return static_cast<RuleType>(found - kNames);
}

}  // namespace torvale
