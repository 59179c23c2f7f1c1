#pragma once

#include <map>
#include <memory>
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
    explicit RuleSetCache(std::shared_ptr<const Home> home) : home_(std::move(home)) {}

    // Where a provider keeps its file: as `Home::resolve_for_profile`, but never in place of an
    // entry. Other files may lie in the cache's folder.
    static Result<HomePath> resolve_beside(const Home& home, std::string_view path);

    // The entry for what a provider makes of this file; empty if that isn't worth one.
    std::string entry_of(const RuleProviderConfig& config, std::string_view digest) const;

    std::shared_ptr<const RuleSet> load(const std::string& entry) const;  // null: it isn't there

    // Writes what is new and removes what nobody uses any more.
    void keep(const std::map<std::string, std::shared_ptr<const RuleSet>>& used) const;

  private:
    const std::shared_ptr<const Home> home_;
};

}  // namespace torvale
