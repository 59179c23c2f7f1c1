#include "rules/rule_set_dump.h"

#include <optional>
#include <variant>

#include "base/byte_budget.h"
#include "rules/ors_file.h"

namespace torvale {
namespace {

constexpr uint64_t kLongest = 128 << 20;

template <class Number>
Result<> add_networks(std::optional<IpRange<Number>> range, ByteBudget& budget, std::string& text) {
    while (range) {
        const std::string line = cut_network(range).text() + "\n";
        TRY(budget.spend(line.size()));
        text += line;
    }
    return {};
}

Result<std::string> dump(const DomainSet& domains) {
    std::string text;
    for (const std::string& pattern : TRY(domains.patterns(kLongest)))
        text += pattern + "\n";
    return text;
}

Result<std::string> dump(const IpRangeSet& networks) {
    std::string text;
    ByteBudget budget(kLongest);
    for (const auto& range : networks.ranges().v4)
        TRY(add_networks(std::optional(range), budget, text));
    for (const auto& range : networks.ranges().v6)
        TRY(add_networks(std::optional(range), budget, text));
    return text;
}

template <class Content>
Result<std::string> dump_as(RuleSetBehavior behavior, std::string_view file) {
    const RuleSet set = TRY(read_ors(file, behavior, kLongest));
    if (set.rule_count == 0) return fail(ErrorKind::InvalidData, "empty rule");
    return dump(std::get<Content>(set.content));
}

}  // namespace

Result<std::string> dump_rule_set(std::string_view file) {
    auto domains = dump_as<DomainSet>(RuleSetBehavior::Domain, file);
    if (domains) return domains;
    auto networks = dump_as<IpRangeSet>(RuleSetBehavior::IpCidr, file);
    if (networks) return networks;
    return fail(ErrorKind::InvalidData, domains.error().text() + "\n" + networks.error().text());
}

}  // namespace torvale
