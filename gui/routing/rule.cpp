/*
 * Turns rule lines, and entries typed by a user, into RouteRule values, and writes rules back as
 * lines. `parse` wants exact words and a fixed number of parts, while `of_entry` works out the
 * type from the shape of the entry. Both build a rule only after `accepts` has found that the
 * value fits the type. The JSON functions go through the same lines.
 */
#include "routing/rule.h"

#include <algorithm>

#include "base/address.h"
#include "base/find_word.h"
#include "base/text.h"

namespace torvale {
namespace {

constexpr std::string_view kLetters =
    "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";

// An empty text fails, so callers may look at its first character afterwards. Commas, spaces and
// line breaks fail unless `more` lists them, which keeps a value from splitting its line.
bool consists_of(std::string_view text, std::string_view more, size_t longest) {
    return !text.empty() && text.size() <= longest && std::ranges::all_of(text, [&](char c) {
        return kLetters.find(c) != kLetters.npos || more.find(c) != more.npos;
    });
}

// The family has to match too: "fc00::/7" is a network, but not one for IP-CIDR.
bool is_network(std::string_view text, bool is_v4) {
    const auto network = IpNetwork::parse(text);
    return network && network->address.is_v4() == is_v4;
}

bool is_of_networks(RouteRuleType type) {
    return type == RouteRuleType::IpCidr || type == RouteRuleType::IpCidr6;
}

}  // namespace

// The parts are views into `line`, which must outlive them.
std::vector<std::string_view> parts_of(std::string_view line) {
    std::vector<std::string_view> parts;
    for (const std::string_view part : Split(line, ','))
        parts.push_back(trim(part));
    return parts;
}

bool is_site_name(std::string_view text) {
    // The length and character check must come first, as `text[0]` needs a text that isn't empty.
    return consists_of(text, "_.*+-", 253) && text.find("..") == text.npos && text[0] != '.' &&
           text[0] != '-';
}

bool RouteRule::accepts(RouteRuleType type, std::string_view value) {
    switch (type) {
        case RouteRuleType::Domain:
        case RouteRuleType::DomainSuffix:
            return is_site_name(value);
        case RouteRuleType::DomainKeyword:
            return consists_of(value, "_.-", 128);
        case RouteRuleType::IpCidr:
        case RouteRuleType::IpCidr6:
            return is_network(value, type == RouteRuleType::IpCidr);
        case RouteRuleType::RuleSet:
            return consists_of(value, "_-", 64);
        case RouteRuleType::Match:
            return value.empty();
    }
    return false;
}

std::optional<RouteRule> RouteRule::parse(std::string_view line) {
    std::vector<std::string_view> parts = parts_of(line);
    const auto type = find_word<RouteRuleType>(parts[0]);
    if (!type) return {};
    // "no-resolve" counts only as the fourth part. Taking it off leaves type, value and action, so
    // that the action is the last part for every type.
    const bool is_unresolved = parts.size() == 4 && parts[3] == "no-resolve";
    if (is_unresolved) parts.pop_back();
    if (is_of_networks(*type) && !is_unresolved) return {};
    // "DOMAIN,a.b,PROXY,x" still has four parts here and is refused.
    if (parts.size() != (*type == RouteRuleType::Match ? 2 : 3)) return {};
    const std::string_view value = *type == RouteRuleType::Match ? "" : parts[1];
    const auto action = find_word<RouteAction>(parts.back());
    if (!action || !accepts(*type, value)) return {};
    return RouteRule{*type, std::string(value), *action};
}

std::optional<RouteRule> RouteRule::of_entry(std::string_view entry, RouteAction action) {
    constexpr std::string_view kKeyword = "keyword:";
    auto rule = [&](RouteRuleType type, std::string value) -> std::optional<RouteRule> {
        if (!accepts(type, value)) return {};
        return RouteRule{type, std::move(value), action};
    };
    entry = trim(entry);
    // `substr` cuts at the end of a shorter entry, so short ones just compare unequal.
    if (equal_ignoring_case(entry.substr(0, kKeyword.size()), kKeyword))
        return rule(RouteRuleType::DomainKeyword, std::string(trim(entry.substr(kKeyword.size()))));
    if (const auto ip = IpAddress::parse(entry))
        return rule(ip->is_v4() ? RouteRuleType::IpCidr : RouteRuleType::IpCidr6,
                    IpNetwork::of_one(*ip).text());
    // With a slash it is a network or nothing; IPv4 is tried first, then IPv6.
    if (entry.find('/') != entry.npos) {
        if (auto v4 = rule(RouteRuleType::IpCidr, std::string(entry))) return v4;
        return rule(RouteRuleType::IpCidr6, std::string(entry));
    }
    // A suffix rule is written without these marks, so "*.example.com" and ".example.com" both
    // become "example.com".
    if (entry.starts_with("*.") || entry.starts_with("+.")) entry.remove_prefix(2);
    if (entry.starts_with('.')) entry.remove_prefix(1);
    if (entry.find('.') == entry.npos) return {};
    return rule(RouteRuleType::DomainSuffix, to_lower(entry));
}

std::string RouteRule::line(std::string_view proxy, bool is_set_of_networks) const {
    std::string line(word_of(type));
    if (type != RouteRuleType::Match) line += "," + value;
    line += ",";
    line += action == RouteAction::Proxy ? proxy : word_of(action);
    // A rule that names a set can't tell what the set holds, so the caller has to say whether it
    // is of networks.
    if (is_of_networks(type) || (type == RouteRuleType::RuleSet && is_set_of_networks))
        line += ",no-resolve";
    return line;
}

void read_json(json::Reader& reader, RouteRule& rule) {
    auto parsed = RouteRule::parse(reader.string());
    // On failure `rule` keeps its old value.
    if (!parsed) return reader.fail("no routing rule");
    rule = *std::move(parsed);
}

void write_json(json::Writer& writer, const RouteRule& rule) {
    // The name must be the word for Proxy, because `parse` knows no other name for that action.
    writer.string(rule.line(word_of(RouteAction::Proxy)));
}

}  // namespace torvale
