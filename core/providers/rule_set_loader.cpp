#include "providers/rule_set_loader.h"

#include <utility>

#include "async/runtime.h"
#include "base/clock.h"
#include "base/hex.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "log/log.h"
#include "providers/provider.h"
#include "rules/rule_set_compiler.h"

namespace torvale {
namespace {

LoadedRuleSet take(const std::string& name, CompiledRuleSet compiled) {
    for (const std::string& warning : compiled.warnings)
        log_warning("[Provider] {}: {}", name, warning);
    if (const uint64_t more = compiled.left_out - compiled.warnings.size())
        log_warning("[Provider] {}: {} more entries are left out", name, more);
    return {.set = std::move(compiled.set),
            .format = compiled.format,
            .geo_faults = std::move(compiled.geo_faults)};
}

bool names_others(const RuleSet& set) {
    const auto* program = std::get_if<RuleProgram>(&set.content);
    return program && program->names_rule_sets;
}

// What was loaded for just the same provider. Rules that lead into the lists of their own profile
// can't be used in another one.
const LoadedRuleSet* find_equal(const std::vector<StoredRuleProvider>& previous,
                                const RuleProviderConfig& config) {
    const auto same =
        std::ranges::find(previous, config.name, [](const auto& one) { return one.config->name; });
    if (same == previous.end() || same->config->raw != config.raw) return nullptr;
    const auto& set = same->loaded.set;
    return set && !names_others(*set) ? &same->loaded : nullptr;
}

}  // namespace

Result<std::optional<HomePath>> file_of(const RuleProviderConfig& config, const Home& home) {
    std::string path;
    if (auto* file = std::get_if<RuleProviderConfig::File>(&config.source)) {
        if (config.reads_module_file) return TRY(home.resolve(file->path));
        path = file->path;
    } else if (auto* fetch = std::get_if<ProviderFetch>(&config.source)) {
        path = fetch->path;
        if (path.empty()) path = "rules/" + to_hex(hash_of(Hash::Md5, as_bytes(fetch->url)));
    } else {
        return std::nullopt;
    }
    return TRY(RuleSetCache::resolve_beside(home, path));
}

Result<LoadedRuleSet> RuleSetLoader::compile(const RuleProviderConfig& config,
                                             std::string_view file) const {
    // Servers in trouble answer with nothing. A list that is meant to be empty can say so in a
    // comment.
    const bool is_fetched = std::holds_alternative<ProviderFetch>(config.source);
    if (is_fetched && trim(file).empty()) return fail(ErrorKind::InvalidData, "the list is empty");
    const std::string digest = digest_of(file);
    const std::string entry = cache_.entry_of(config, digest);
    LoadedRuleSet loaded{.format = config.format};
    if (!entry.empty()) loaded.set = cache_.load(entry);
    if (!loaded.set) {
        const uint64_t limit = size_limit_of(std::get_if<ProviderFetch>(&config.source));
        loaded = take(config.name, TRY(compile_rule_set_file(file, config.format, config.behavior,
                                                             limit, {geo_, rule_sets_.get()})));
    }
    loaded.digest = digest;
    loaded.cache_entry = entry;
    return loaded;
}

LoadedRuleSet RuleSetLoader::load(const RuleProviderConfig& config,
                                  const std::optional<HomePath>& path) const {
    if (path) {
        const auto facts = home_->inspect(*path);
        const auto load_file = [&]() -> Result<LoadedRuleSet> {
            if (!facts) return fail(facts.error());
            const auto* fetch = std::get_if<ProviderFetch>(&config.source);
            LoadedRuleSet loaded =
                TRY(compile(config, TRY(home_->read(*path, size_limit_of(fetch)))));
            loaded.updated_at = facts->modified;
            return loaded;
        };
        auto loaded = load_file();
        if (loaded) return *loaded;
        if (facts || facts.error().kind != ErrorKind::NotFound)
            log_warning("[Provider] {} local cache unusable ({}): {}", config.name, path->text(),
                        loaded.error().text());
    }
    auto* own = std::get_if<RuleProviderConfig::Inline>(&config.source);
    const std::vector<std::string>& lines = own ? own->rules : config.payload;
    LoadedRuleSet loaded;
    if (!lines.empty()) {
        TextList entries;
        for (const std::string& line : lines)
            entries.add(line);
        loaded =
            take(config.name, compile_rule_set(entries, config.behavior, {geo_, rule_sets_.get()}));
    }
    if (own) loaded.updated_at = Clock::wall();
    return loaded;
}

Result<StoredRuleProviders> load_rule_providers(std::vector<RuleProviderConfig> configs,
                                                const std::vector<StoredRuleProvider>& previous,
                                                std::shared_ptr<const Home> home,
                                                std::shared_ptr<GeoDatabases> geo) {
    StoredRuleProviders providers;
    const auto rule_sets = std::make_shared<RuleSetTable>();
    for (RuleProviderConfig& config : configs) {
        auto path = TRY(file_of(config, *home));
        auto slot = std::make_shared<RuleSetSlot>(config.behavior);
        rule_sets->emplace(config.name, slot);
        providers.list.push_back({std::make_shared<const RuleProviderConfig>(std::move(config)),
                                  std::move(path),
                                  std::move(slot),
                                  {}});
    }
    providers.rule_sets = rule_sets;
    providers.loader =
        std::make_shared<const RuleSetLoader>(std::move(home), std::move(geo), rule_sets);
    work_in_parallel(providers.list.size(), [&](size_t i) {
        StoredRuleProvider& provider = providers.list[i];
        const LoadedRuleSet* same = find_equal(previous, *provider.config);
        provider.loaded = same ? *same : providers.loader->load(*provider.config, provider.path);
        if (provider.loaded.set) provider.slot->replace(provider.loaded.set);
    });
    return providers;
}

}  // namespace torvale
