#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "platform/home.h"
#include "providers/rule_provider_config.h"
#include "rules/rule_set.h"

namespace torvale {

// Keeps large domain lists in their compact form, each under the digest of the file that it was
// made of, so that the next start needn't read the texts again. A lost entry costs only time. All
// functions take their time: not for the main loop.
class RuleSetCache {
  public:
    // A provider's own file may lie in the cache's folder too; `taken` are the names of those.
    RuleSetCache(std::shared_ptr<const Home> home, std::set<std::string> taken)
        : home_(std::move(home)), taken_(std::move(taken)) {}

    // The entry for what a provider makes of this file; empty if that isn't worth one.
    std::string entry_of(const RuleProviderConfig& config, std::string_view digest) const;

    std::shared_ptr<const RuleSet> load(const std::string& entry) const;  // null: it isn't there

    // Writes what is new and removes what nobody uses any more.
    void keep(const std::map<std::string, std::shared_ptr<const RuleSet>>& used) const;

  private:
    const std::shared_ptr<const Home> home_;
    const std::set<std::string> taken_;
};

}  // namespace torvale
