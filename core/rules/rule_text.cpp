#include "rules/rule_text.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/text.h"
#include "base/utf8.h"

namespace torvale {
namespace {

std::string display(const RuleTerm& term);

std::string item(const RuleTerm& term) {
    return fmt::format("({},{})", listing_name(term.type, term.src), display(term));
}

std::string joined(const RuleTerm& term, std::string_view separator) {
    std::string out;
    for (const RuleTerm& inner : term.terms)
        out.append(out.empty() ? "" : separator).append(item(inner));
    return "(" + out + ")";
}

std::string ranges_text(const std::vector<NumberRange>& ranges) {
    std::string out;
    for (auto [first, last] : ranges) {
        if (!out.empty()) out += '/';
        out += std::to_string(first);
        if (last != first) out += "-" + std::to_string(last);
    }
    return out;
}

// How a rule appears within a logic rule.
std::string display(const RuleTerm& term) {
    switch (term.type) {
        case RuleType::GeoIp:
        case RuleType::SrcGeoIp:
            return to_lower_utf8(term.payload);
        case RuleType::IpCidr:
        case RuleType::IpCidr6:
        case RuleType::SrcIpCidr:
        case RuleType::IpSuffix:
        case RuleType::SrcIpSuffix:
            return std::get<IpNetwork>(term.value).text();
        case RuleType::Network:
            return std::get<Network>(term.value) == Network::Udp ? "udp" : "tcp";
        case RuleType::Uid:
            return ranges_text(std::get<std::vector<NumberRange>>(term.value));
        case RuleType::InType:
        case RuleType::InUser:
        case RuleType::InName:
        case RuleType::RematchName:
            return fmt::format("{}",
                               fmt::join(std::get<std::vector<std::string>>(term.value), "/"));
        case RuleType::And:
            return joined(term, " && ");
        case RuleType::Or:
            return joined(term, " || ");
        case RuleType::Not:
            return "(!" + item(term.terms[0]) + ")";
        case RuleType::SubRule:
            return item(term.terms[0]);
        default:
            return term.payload;
    }
}

}  // namespace

std::string_view written_name(const RuleLine& line) {
    using enum RuleType;
    constexpr RuleType kNames[] = {Domain, DomainSuffix, DomainKeyword, DomainWildcard};
    if (std::ranges::count(kNames, line.term.type) == 0) return {};
    std::string_view name = line.text;
    name.remove_prefix(name.find(',') + 1);
    name = trim(name.substr(0, name.find(',')), " ");
    return is_ascii(name) ? std::string_view() : name;
}

std::string listing_payload(const RuleTerm& term) {
    switch (term.type) {
        case RuleType::IpSuffix:
        case RuleType::SrcIpSuffix:
        case RuleType::Uid:
        case RuleType::InUser:
        case RuleType::InName:
        case RuleType::RematchName:
        case RuleType::SubRule:
            return term.payload;
        case RuleType::InType:
            return to_upper(term.payload);
        default:
            return display(term);
    }
}

}  // namespace torvale
