#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace torvale {

// The rule types that profiles know, in the order in which lists of them are shown.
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

struct RuleTypeNames {
    std::string_view profile;  // DOMAIN-SUFFIX
    std::string_view listing;  // DomainSuffix, as listings and logs have it
};

std::span<const RuleTypeNames> rule_type_names();  // by type
std::string_view profile_name(RuleType type);

// GEOIP with the option src is listed as SrcGeoIP, and so on.
std::string_view listing_name(RuleType type, bool src);

std::optional<RuleType> rule_type_from_name(std::string_view profile_name);

}  // namespace torvale
