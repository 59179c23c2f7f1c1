/*
 * Keeps the rule sets of a profile current while rules refer to them. New content comes either
 * from an update through `prepare` or from a reload through `complete`; both end in `install`,
 * which swaps the set in the slot that the rules look at. `RuleProviders` creates the providers,
 * starts their tasks, and has the cache folder brought in line after each reported change.
 */
#include "providers/rule_providers.h"

#include <map>
#include <utility>

#include "async/runtime.h"
#include "log/log.h"
#include "providers/retry_delay.h"

namespace torvale {

// The base is built first, while `stored` is still whole; only then is it moved into `stored_`.
// Inline and file sources give the base a null fetch.
RuleProvider::RuleProvider(StoredRuleProvider stored, std::shared_ptr<const RuleSetLoader> loader,
                           std::shared_ptr<GeoUpdater> geo, UpkeepServices services)
    : Provider({.kind = ResourceKind::RuleProvider,
                .name = stored.config->name,
                .file = stored.path,
                .interval = std::chrono::seconds(stored.config->interval)},
               std::get_if<ProviderFetch>(&stored.config->source), std::move(services)),
      stored_(std::move(stored)),
      loader_(std::move(loader)),
      geo_(std::move(geo)) {
    const LoadedRuleSet& loaded = stored_.loaded;
    if (loaded.updated_at) set_version(loaded.digest, *loaded.updated_at);
    warn_if_useless();
}

// The write time comes from the base class, the rest from the last install.
StoredRuleProvider RuleProvider::stored() const {
    StoredRuleProvider now = stored_;
    now.loaded.updated_at = written_at();
    return now;
}

void RuleProvider::install(LoadedRuleSet loaded) {
    stored_.loaded = std::move(loaded);
    stored_.slot->replace(stored_.loaded.set);
    // `keep_complete` waits for as long as nothing is missing, so a set that arrives with faults
    // has to wake it.
    if (!stored_.loaded.geo_faults.empty()) lacks_rules_.wake_all();
    warn_if_useless();
}

void RuleProvider::warn_if_useless() const {
    const auto& set = stored_.loaded.set;
    if (set && std::holds_alternative<DomainSet>(set->content) &&
        stored_.slot->is_used_for_addresses())
        log_warning(
            "[Provider] {} holds domains, so it matches no IP where it is used as an IP list",
            config().name);
}

// Nothing changes until the caller runs the returned `Install`. That holds a bare `this`, so the
// provider must still be alive by then.
Task<Result<RuleProvider::Install>> RuleProvider::prepare(Reader read) {
    auto loaded = CO_TRY(co_await load_with_databases(
        [loader = loader_, config = stored_.config, read]() -> Result<LoadedRuleSet> {
            return loader->compile(*config, TRY(read()));
        }));
    co_return Install([this, loaded = std::move(loaded)] { install(loaded); });
}

Task<> RuleProvider::complete() {
    if (stored_.loaded.geo_faults.empty()) co_return;
    const auto before = stored_.loaded.set;
    auto loaded = co_await load_with_databases(
        [loader = loader_, config = stored_.config,
         path = stored_.path]() -> Result<LoadedRuleSet> { return loader->load(*config, path); });
    // An update may install a newer set while this one loads. The pointer then differs from
    // `before`, and the result made from older content is dropped.
    const bool is_overtaken = stored_.loaded.set != before;
    if (loaded && loaded->set && !is_overtaken) install(std::move(*loaded));
}

// Pauses 10, 20, 40 seconds and so on while rules are missing; the 14th pause is 81920 seconds,
// and from the 15th on the limit of 24 hours holds. A complete set resets the count.
Task<> RuleProvider::keep_complete() {
    for (uint32_t failures = 0;; ++failures) {
        while (stored_.loaded.geo_faults.empty()) {
            failures = 0;
            co_await lacks_rules_.wait();
        }
        co_await sleep(retry_delay(failures, std::chrono::hours(24)));
        co_await complete();
    }
}

// A database that was just downloaded may turn out to lack something too, but not for ever.
Task<Result<LoadedRuleSet>> RuleProvider::load_with_databases(Load load) {
    // Allows three loads at most, with a round of downloads between them. A set that still has
    // faults is returned as a success, just with fewer rules.
    constexpr int kMostDownloads = 2;
    for (int downloads = 0;; ++downloads) {
        auto loaded = co_await run_heavy(load);
        if (!loaded || downloads == kMostDownloads || !co_await mend(loaded->geo_faults))
            co_return loaded;
    }
}

// Whether there is a new database.
Task<bool> RuleProvider::mend(std::vector<GeoDatabaseFault> faults) {
    // One mended database is enough to make another load worthwhile; failures are only logged.
    // Without faults this is false, which ends the caller's loop.
    bool is_better = false;
    for (const GeoDatabaseFault& fault : faults) {
        const auto mended = co_await geo_->mend(fault, geo_->urls());
        if (!mended) log_warning("[Provider] {}", mended.error().text());
        is_better |= mended.has_value();
    }
    co_return is_better;
}

std::shared_ptr<RuleProviders> RuleProviders::make(StoredRuleProviders stored,
                                                   std::shared_ptr<GeoUpdater> geo,
                                                   UpkeepServices services) {
    const auto all = std::make_shared<RuleProviders>();
    all->loader_ = stored.loader;
    // The providers own this callback and the group owns them, so a strong pointer here would be a
    // cycle that never frees. The caller's own callback runs even when the group is gone.
    services.changed = [weak = std::weak_ptr(all), changed = std::move(services.changed)] {
        if (const auto providers = weak.lock()) {
            providers->is_cache_old_ = true;
            providers->cache_aged_.wake_all();
        }
        if (changed) changed();
    };
    for (StoredRuleProvider& provider : stored.list)
        all->list_.push_back(
            std::make_shared<RuleProvider>(std::move(provider), stored.loader, geo, services));
    return all;
}

std::vector<StoredRuleProvider> RuleProviders::stored() const {
    std::vector<StoredRuleProvider> stored;
    for (const auto& provider : list_)
        stored.push_back(provider->stored());
    return stored;
}

void RuleProviders::start(const TaskScope& scope) {
    const auto run = [&](Task<> work) {
        scope.spawn_until_cancelled(holding(shared_from_this(), std::move(work)));
    };
    // The lambda captures nothing, since its closure is gone before the coroutine ends; parameters
    // live on in the coroutine. The bare pointer stays valid because `holding` keeps the group,
    // and so its list.
    for (const auto& provider : list_)
        run([](RuleProvider* provider, TaskScope scope) -> Task<> {
            co_await provider->complete();
            // A task of its own, because `keep_complete` never returns and would hold up the
            // updates below.
            scope.spawn_until_cancelled(
                holding(provider->shared_from_this(), provider->keep_complete()));
            co_await provider->keep_up_to_date();
        }(provider.get(), scope));
    run(keep_cache());
}

Task<> RuleProviders::keep_cache() {
    for (;;) {
        while (!is_cache_old_)
            co_await cache_aged_.wait();
        // Cleared before the sets are collected, so that a change during the blocking write sets
        // it again and brings another round. It starts out true, which gives one round without any
        // change.
        is_cache_old_ = false;
        std::map<std::string, std::shared_ptr<const RuleSet>> used;
        for (const auto& provider : list_)
            if (const LoadedRuleSet& loaded = provider->loaded(); !loaded.cache_entry.empty())
                used.emplace(loaded.cache_entry, loaded.set);
        co_await run_blocking([loader = loader_, used] { loader->cache().keep(used); });
    }
}

}  // namespace torvale
