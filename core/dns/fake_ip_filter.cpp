#include "dns/fake_ip_filter.h"

#include <utility>

#include "base/domain_name.h"
#include "base/text.h"
#include "base/wildcard.h"
#include "geo/domain_set.h"
#include "regex/pattern.h"

namespace torvale::dns {
namespace {

template <class Test>
class Matcher final : public DomainMatcher {
  public:
    explicit Matcher(Test test) : test_(std::move(test)) {}
    bool matches(std::string_view name) const override { return test_(name); }

  private:
    const Test test_;
};

using MatcherPtr = std::shared_ptr<const DomainMatcher>;

template <class Test>
MatcherPtr matcher(Test test) {
    return std::make_shared<const Matcher<Test>>(std::move(test));
}

Result<MatcherPtr> build_matcher(const RuleTerm& term, RuleResources& resources) {
    const std::string& payload = term.payload;
    switch (term.type) {
        case RuleType::Domain:
            return matcher([payload](std::string_view name) { return name == payload; });
        case RuleType::DomainSuffix:
            return matcher(
                [payload](std::string_view name) { return is_in_domain(name, payload); });
        case RuleType::DomainKeyword:
            return matcher([payload](std::string_view name) { return name.contains(payload); });
        case RuleType::DomainWildcard:
            return matcher(
                [payload](std::string_view name) { return wildcard_match(payload, name); });
        case RuleType::DomainRegex:
            return matcher([pattern = TRY(Pattern::compile(payload))](std::string_view name) {
                return pattern.matches(name);
            });
        case RuleType::GeoSite:
            return resources.geosite(payload);
        case RuleType::RuleSet:
            return resources.domain_rule_set(payload);
        case RuleType::Match:
            return matcher([](std::string_view) { return true; });
        default:
            return fail(ErrorKind::InvalidInput, "fake-ip-filter: rule type '" +
                                                     std::string(profile_name(term.type)) +
                                                     "' not supported");
    }
}

}  // namespace

Result<FakeIpFilter> FakeIpFilter::build(const FakeIpSettings& settings, RuleResources& resources) {
    FakeIpFilter filter;
    if (settings.filter_mode == FakeIpSettings::FilterMode::Rule) {
        for (const RuleLine& line : settings.filter_rules) {
            auto names = build_matcher(line.term, resources);
            if (!names) return fail(names.error().while_doing(line.text));
            filter.rules_.push_back(
                {std::move(*names), equal_ignoring_case(line.target, "real-ip")});
        }
        return filter;
    }
    filter.spares_others_ = settings.filter_mode == FakeIpSettings::FilterMode::Whitelist;
    for (auto& names : TRY(build_domain_list(settings.filter, "dns.fake-ip-filter", resources)))
        filter.rules_.push_back({std::move(names), !filter.spares_others_});
    return filter;
}

bool FakeIpFilter::spares(std::string_view name) const {
    for (const Rule& rule : rules_)
        if (rule.names->matches(name)) return rule.spares;
    return spares_others_;
}

}  // namespace torvale::dns
