#pragma once

#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "async/sync.h"
#include "async/task_scope.h"
#include "providers/geo_updater.h"
#include "providers/provider.h"
#include "providers/rule_set_loader.h"

namespace torvale {

// A named rule set of a profile that stays up to date. Whatever refers to it follows at once.
class RuleProvider final : public Provider {
  public:
    RuleProvider(StoredRuleProvider stored, std::shared_ptr<const RuleSetLoader> loader,
                 std::shared_ptr<GeoUpdater> geo, UpkeepServices services);

    const RuleProviderConfig& config() const { return *stored_.config; }
    const LoadedRuleSet& loaded() const { return stored_.loaded; }
    StoredRuleProvider stored() const;

    // Loads again if rules were left out for want of a geo database; the second one whenever that
    // is so, with growing pauses.
    Task<> complete();
    Task<> keep_complete();

  private:
    using Load = std::function<Result<LoadedRuleSet>()>;

    Task<Result<Install>> prepare(Reader read) override;
    Task<Result<LoadedRuleSet>> load_with_databases(Load load);
    Task<bool> mend(std::vector<GeoDatabaseFault> faults);
    void install(LoadedRuleSet loaded);
    void warn_if_useless() const;

    StoredRuleProvider stored_;
    const std::shared_ptr<const RuleSetLoader> loader_;
    const std::shared_ptr<GeoUpdater> geo_;
    WaitList lacks_rules_;
};

// All of one profile. Lives on the main loop.
class RuleProviders : public std::enable_shared_from_this<RuleProviders> {
  public:
    static std::shared_ptr<RuleProviders> make(StoredRuleProviders stored,
                                               std::shared_ptr<GeoUpdater> geo,
                                               UpkeepServices services);

    const std::vector<std::shared_ptr<RuleProvider>>& list() const { return list_; }
    std::vector<StoredRuleProvider> stored() const;  // for the next profile

    // Updates all for as long as the scope's token lets them.
    void start(const TaskScope& scope);

  private:
    Task<> keep_cache();

    std::vector<std::shared_ptr<RuleProvider>> list_;
    std::shared_ptr<const RuleSetLoader> loader_;
    bool is_cache_old_ = true;
    WaitList cache_aged_;
};

}  // namespace torvale
