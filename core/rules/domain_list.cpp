#include "rules/domain_list.h"

#include <fmt/format.h>

#include <utility>

#include "base/text.h"
#include "geo/domain_set.h"

namespace torvale {
namespace {

using Find = Result<std::shared_ptr<const DomainMatcher>> (RuleResources::*)(std::string_view);

struct ListBuilder {
    RuleResources& resources;
    DomainList list = {};
    DomainSetBuilder patterns = {};
    bool has_patterns = false;

    Result<> add(std::string_view entry) {
        constexpr std::string_view kGeoSite = "geosite:", kRuleSet = "rule-set:";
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

}  // namespace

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
