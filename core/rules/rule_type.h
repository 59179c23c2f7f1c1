#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace torvale {

// The rule types that profiles know.
enum class RuleType : uint8_t {
    Domain,
    DomainSuffix,
    DomainKeyword,
    DomainRegex,
    DomainWildcard,
    GeoSite,
    GeoIp,
    SrcGeoIp,
    IpAsn,
    SrcIpAsn,
    IpCidr,
    IpCidr6,
    SrcIpCidr,
    IpSuffix,
    SrcIpSuffix,
    SrcPort,
    DstPort,
    InPort,
    Dscp,
    ProcessName,
    ProcessPath,
    ProcessNameRegex,
    ProcessPathRegex,
    ProcessNameWildcard,
    ProcessPathWildcard,
    Network,
    Uid,
    InType,
    InUser,
    InName,
    RematchName,
    UrlRegex,
    UserAgent,
    And,
    Or,
    Not,
    RuleSet,
    SubRule,
    Script,
    Match,
};

std::string_view profile_name(RuleType type);  // DOMAIN-SUFFIX

// DomainSuffix, as listings and logs have it. GEOIP with the option src is listed as SrcGeoIP, and
// so on.
std::string_view listing_name(RuleType type, bool src);

std::optional<RuleType> rule_type_from_name(std::string_view profile_name);

}  // namespace torvale
