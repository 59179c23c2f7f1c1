#include "rules/domain_list.h"

#include <fmt/format.h>

#include <utility>

#include "base/text.h"
#include "geo/domain_set.h"
#include "rules/evaluation.h"
#include "rules/program_builder.h"

namespace torvale {
namespace {

constexpr std::string_view kGeoSite = "geosite:", kRuleSet = "rule-set:";

using Find = Result<std::shared_ptr<const DomainMatcher>> (RuleResources::*)(std::string_view);

struct ListBuilder {
    RuleResources& resources;
    DomainList list = {};
    DomainSetBuilder patterns = {};
    bool has_patterns = false;

    Result<> add(std::string_view entry) {
        if (entry.starts_with(kGeoSite))
            return add_named(entry.substr(kGeoSite.size()), &RuleResources::geosite);
        if (entry.starts_with(kRuleSet))
            return add_named(entry.substr(kRuleSet.size()), &RuleResources::domain_rule_set);
        has_patterns = true;
        return patterns.add(entry);
    }

    Result<> add_named(std::string_view names, Find find) {
        for (const std::string_view name : Split(names, ','))
            list.push_back(TRY((resources.*find)(name)));
        return {};
    }
};

// Rules about nothing but names.
class NameRules final : public DomainMatcher {
  public:
    explicit NameRules(RuleProgram rules) : rules_{std::move(rules)} {}
    bool matches(std::string_view name) const override {
        return rule_set_matches(rules_, name, {}, nullptr);
    }

  private:
    const RuleSet rules_;
};

}  // namespace

bool names_lists(std::string_view entry) {
    return entry.starts_with(kGeoSite) || entry.starts_with(kRuleSet);
}

bool tests_names(RuleType type) {
    switch (type) {
        case RuleType::Domain:
        case RuleType::DomainSuffix:
        case RuleType::DomainKeyword:
        case RuleType::DomainRegex:
        case RuleType::DomainWildcard:
        case RuleType::GeoSite:
        case RuleType::RuleSet:
        case RuleType::Match:
            return true;
        default:
            return false;
    }
}

Result<std::shared_ptr<const DomainMatcher>> build_name_test(const RuleTerm& rule,
                                                             RuleResources& resources) {
    if (rule.type == RuleType::GeoSite) return resources.geosite(rule.payload);
    if (rule.type == RuleType::RuleSet) return resources.domain_rule_set(rule.payload);
    const RuleSources nothing{};
    ProgramBuilder builder("", nothing, nullptr);
    TRY(builder.add({.term = rule}));
    return std::make_shared<const NameRules>(std::move(builder).finish());
}

Result<DomainList> build_domain_list(std::span<const std::string> entries, std::string_view name,
                                     RuleResources& resources) {
    ListBuilder builder{resources};
    for (size_t i = 0; i < entries.size(); ++i)
        if (auto added = builder.add(entries[i]); !added)
            return fail(added.error().while_doing(fmt::format("{}[{}]", name, i)));
    if (builder.has_patterns)
        builder.list.push_back(
            std::make_shared<const DomainSet>(std::move(builder.patterns).build()));
    return std::move(builder.list);
}

}  // namespace torvale
