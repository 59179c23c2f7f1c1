#include "dns/fake_ip_filter.h"

#include <utility>

#include "base/text.h"
#include "regex/shared_time.h"

namespace torvale::dns {

Result<FakeIpFilter> FakeIpFilter::build(const FakeIpSettings& settings, RuleResources& resources) {
    FakeIpFilter filter;
    if (settings.filter_mode == FakeIpSettings::FilterMode::Rule) {
        for (const RuleLine& line : settings.filter_rules) {
            auto names = build_name_test(line.term, resources);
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
    const SharedTime time;
    for (const Rule& rule : rules_)
        if (rule.names->matches(name)) return rule.spares;
    return spares_others_;
}

}  // namespace torvale::dns
