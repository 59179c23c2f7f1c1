#pragma once

#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/matchers.h"
#include "dns/config.h"
#include "rules/domain_list.h"

namespace torvale::dns {

// Which names get their real addresses although others get fake ones.
class FakeIpFilter {
  public:
    static Result<FakeIpFilter> build(const FakeIpSettings& settings, RuleResources& resources);

    // In lower case.
    bool spares(std::string_view name) const;

  private:
    struct Rule {
        std::shared_ptr<const DomainMatcher> names;
        bool spares;
    };

    std::vector<Rule> rules_;  // the first one that matches counts
    bool spares_others_ = false;
};

}  // namespace torvale::dns
