#include "resources/rule_providers.h"

#include <utility>

#include "base/hex.h"
#include "crypto/hash.h"
#include "log/log.h"
#include "rules/rule_set_compiler.h"

namespace torvale {
namespace {

constexpr uint64_t kUsualSizeLimit = 64 << 20;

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
    return TRY(home.resolve_for_profile(path));
}

uint64_t size_limit_of(const RuleProviderConfig& config) {
    auto* fetch = std::get_if<ProviderFetch>(&config.source);
    return fetch && fetch->size_limit > 0 ? uint64_t(fetch->size_limit) : kUsualSizeLimit;
}

class Loader {
  public:
    Loader(const Home& home, RuleSources sources) : home_(home), sources_(std::move(sources)) {}

    LoadedRuleSet load(const RuleProvider& provider) {
        const RuleProviderConfig& config = provider.config;
        if (provider.file) {
            auto loaded = load_file(provider);
            if (loaded) return *loaded;
            const bool will_be_fetched = std::holds_alternative<ProviderFetch>(config.source);
            if (!will_be_fetched || loaded.error().kind != ErrorKind::NotFound)
                log_error("initial rule provider {} error: {}", config.name, loaded.error().text());
        }
        auto* own = std::get_if<RuleProviderConfig::Inline>(&config.source);
        const std::vector<std::string>& lines = own ? own->rules : config.payload;
        if (lines.empty()) return {};
        TextList entries;
        for (const std::string& line : lines)
            entries.add(line);
        return {take(config.name, compile_rule_set(entries, config.behavior, sources_))};
    }

  private:
    Result<LoadedRuleSet> load_file(const RuleProvider& provider) {
        const RuleProviderConfig& config = provider.config;
        const uint64_t limit = size_limit_of(config);
        const auto facts = TRY(home_.inspect(*provider.file));
        const std::string content = TRY(home_.read(*provider.file, limit));
        CompiledRuleSet compiled =
            TRY(compile_rule_set_file(content, config.format, config.behavior, limit, sources_));
        const auto format = compiled.format;
        return LoadedRuleSet{take(config.name, std::move(compiled)), format, facts.modified};
    }

    static std::shared_ptr<const RuleSet> take(const std::string& name, CompiledRuleSet compiled) {
        for (const std::string& warning : compiled.warnings)
            log_warning("[Provider] {}: {}", name, warning);
        return std::move(compiled.set);
    }

    const Home& home_;
    const RuleSources sources_;
};

const RuleProvider* find_equal(const RuleProviders* previous, const RuleProviderConfig& config) {
    if (!previous) return nullptr;
    for (const RuleProvider& provider : previous->list)
        if (provider.config.name == config.name)
            return provider.config.raw == config.raw ? &provider : nullptr;
    return nullptr;
}

}  // namespace

Result<RuleProviders> load_rule_providers(std::vector<RuleProviderConfig> configs,
                                          std::shared_ptr<const RuleProviders> previous,
                                          const Home& home, std::shared_ptr<GeoDatabases> geo) {
    RuleProviders providers;
    for (RuleProviderConfig& config : configs) {
        auto file = TRY(file_of(config, home));
        auto slot = std::make_shared<RuleSetSlot>(config.behavior);
        providers.rule_sets.emplace(config.name, slot);
        providers.list.push_back({std::move(config), std::move(file), std::move(slot), {}});
    }
    Loader loader(home, {std::move(geo), &providers.rule_sets});
    for (RuleProvider& provider : providers.list) {
        const RuleProvider* same = find_equal(previous.get(), provider.config);
        provider.loaded = same && same->loaded.set ? same->loaded : loader.load(provider);
        if (provider.loaded.set) provider.slot->replace(provider.loaded.set);
    }
    return providers;
}

}  // namespace torvale
