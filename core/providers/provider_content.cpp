#include "providers/provider_content.h"

#include <fmt/format.h>

#include <map>
#include <utility>

#include "base/clock.h"
#include "base/hex.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "log/log.h"
#include "providers/provider.h"
#include "providers/provider_file.h"
#include "providers/provider_filter.h"
#include "providers/rule_set_cache.h"

namespace torvale {
namespace {

// The profile's author can mend a payload, so all of it has to work.
Result<std::vector<NodeEntry>> read_payload(const ProxyProviderConfig& config,
                                            const YamlSequence& entries) {
    const YamlSequence chosen = TRY(filter_provider_entries(config, entries));
    std::vector<NodeEntry> nodes;
    nodes.reserve(chosen.size());
    try {
        for (const YamlValue& entry : chosen)
            with_prefix(fmt::format("proxy {}: ", nodes.size()),
                        [&] { nodes.push_back(read_node(*entry.mapping())); });
    } catch (const OptionError& error) {
        return fail(ErrorKind::InvalidData, error.what());
    }
    return nodes;
}

RefusedNode set_aside(const YamlMapping& entry, std::string reason) {
    const auto text = [&](std::string_view key) {
        const YamlValue* value = entry.find(key);
        return value && value->text() ? *value->text() : "";
    };
    return {text("name"), text("type"), std::move(reason)};
}

void tell_unusable(const std::string& provider, const std::map<std::string, size_t>& kinds) {
    constexpr size_t kMostKinds = 10;
    size_t count = 0;
    std::vector<std::string> named;
    for (const auto& [kind, nodes] : kinds) {
        count += nodes;
        if (named.size() < kMostKinds) named.push_back(fmt::format("{} {}", nodes, quote(kind)));
    }
    log_warning("[Provider] {}: {} nodes are left out, which this core can't use: {}{}", provider,
                count, fmt::join(named, ", "), kinds.size() > kMostKinds ? ", ..." : "");
}

// A file is somebody else's: a broken node in it must not take the others away.
Result<std::vector<NodeEntry>> read_file_entries(const ProxyProviderConfig& config,
                                                 const YamlSequence& entries) {
    const YamlSequence chosen = TRY(filter_provider_entries(config, entries));
    std::vector<NodeEntry> nodes;
    nodes.reserve(chosen.size());
    size_t broken = 0;
    std::map<std::string, size_t> unusable;  // by their kinds
    std::string first_fault;
    for (const YamlValue& entry : chosen) {
        try {
            nodes.push_back(read_node(*entry.mapping()));
            if (const auto* refused = std::get_if<RefusedNode>(&nodes.back().node))
                ++unusable[refused->type.substr(0, 32)];
        } catch (const OptionError& error) {
            if (++broken == 1)
                first_fault = fmt::format("proxy {}: {}", nodes.size(), error.message);
            nodes.push_back({set_aside(*entry.mapping(), error.message), {}});
        }
    }
    if (broken == nodes.size()) return fail(ErrorKind::InvalidData, std::move(first_fault));
    if (broken > 0)
        log_warning("[Provider] {} has {} broken proxies, which are left out: {}", config.name,
                    broken, first_fault);
    if (!unusable.empty()) tell_unusable(config.name, unusable);
    return nodes;
}

std::string path_of(const ProxyProviderConfig& config) {
    if (auto* file = std::get_if<ProxyProviderConfig::File>(&config.source)) return file->path;
    const auto& fetch = std::get<ProviderFetch>(config.source);
    if (!fetch.path.empty()) return fetch.path;
    return "proxies/" + to_hex(hash_of(Hash::Md5, as_bytes(fetch.url)));
}

Error refuse(const ProxyProviderConfig& config, const Error& error) {
    return {ErrorKind::InvalidInput,
            fmt::format("parse proxy provider {} error: {}", config.name, error.text())};
}

std::optional<SubscriptionInfo> load_subscription(const ProxyProviderConfig& config,
                                                  const Home& home, const HomePath& path) {
    const auto load = [&]() -> Result<std::string> {
        return home.read(TRY(subscription_file_of(path, home)), kLongestSubscriptionInfo);
    };
    const auto text = load();
    if (text) return parse_subscription_info(*text);
    if (text.error().kind != ErrorKind::NotFound)
        log_warning("[Provider] {} ignore unreadable subscription info: {}", config.name,
                    text.error().text());
    return {};
}

// Nodes for which the profile has no room are as good as none.
void fit_into(NodeBudget& budget, const ProxyProviderConfig& config,
              std::vector<NodeEntry>& nodes) {
    uint64_t size = size_of_settings(config) * nodes.size();
    for (const NodeEntry& node : nodes)
        std::visit([&](const auto& one) { size += one.name.size(); }, node.node);
    const auto fits = budget.set(config.name, size);
    if (fits) return;
    log_warning("[Provider] {} stays without nodes: {}", config.name, fits.error().text());
    nodes.clear();
}

uint64_t size_limit_of(const ProxyProviderConfig& config) {
    return size_limit_of(std::get_if<ProviderFetch>(&config.source));
}

}  // namespace

Result<std::vector<NodeEntry>> read_provider_nodes(const ProxyProviderConfig& config,
                                                   std::string_view file) {
    const ProviderFile read =
        TRY(read_provider_file(file, config.age_secret_key, size_limit_of(config)));
    if (!read.left_out.empty()) log_warning("[Provider] {}: {}", config.name, read.left_out);
    return read_file_entries(config, read.entries);
}

Result<ProviderContent> load_provider_file(const ProxyProviderConfig& config, const Home& home,
                                           const HomePath& path) {
    const auto facts = TRY(home.inspect(path));
    const std::string text = TRY(home.read(path, size_limit_of(config)));
    return ProviderContent{TRY(read_provider_nodes(config, text)), digest_of(text), facts.modified};
}

Result<YamlSequence> load_provider_entries(const ProxyProviderConfig& config, const Home& home,
                                           const std::optional<HomePath>& path,
                                           const std::string& digest) {
    if (auto* payload = std::get_if<ProxyProviderConfig::Inline>(&config.source))
        return filter_provider_entries(config, payload->proxies);
    const uint64_t limit = size_limit_of(config);
    const std::string text = TRY(home.read(*path, limit));
    if (digest_of(text) != digest) return fail(ErrorKind::NotFound);
    return filter_provider_entries(
        config, TRY(read_provider_file(text, config.age_secret_key, limit)).entries);
}

Result<HomePath> subscription_file_of(const HomePath& path, const Home& home) {
    return home.resolve_for_profile(path.text() + ".subscription-info");
}

Result<std::optional<HomePath>> file_of(const ProxyProviderConfig& config, const Home& home) {
    if (std::holds_alternative<ProxyProviderConfig::Inline>(config.source)) return std::nullopt;
    auto path = RuleSetCache::resolve_beside(home, path_of(config));
    if (!path)
        return fail(refuse(
            config,
            Error(path.error().kind, fmt::format("{}: {}", path.error().text(), path_of(config)))));
    return *std::move(path);
}

Result<StoredProvider> load_provider(ProxyProviderConfig config, const Home& home,
                                     std::shared_ptr<NodeBudget> budget) {
    StoredProvider provider;
    provider.file = TRY(file_of(config, home));
    if (auto* payload = std::get_if<ProxyProviderConfig::Inline>(&config.source)) {
        provider.content.emplace(ProviderContent{{}, {}, Clock::wall()});
        if (!payload->proxies.empty()) {
            auto nodes = read_payload(config, payload->proxies);
            if (!nodes) return fail(refuse(config, nodes.error()));
            provider.content->nodes = std::move(*nodes);
        }
    } else {
        const HomePath& path = *provider.file;
        provider.subscription = load_subscription(config, home, path);
        auto content = load_provider_file(config, home, path);
        if (content)
            provider.content = std::move(*content);
        else if (content.error().kind != ErrorKind::NotFound)
            log_warning("[Provider] {} local cache unusable ({}): {}", config.name, path.text(),
                        content.error().text());
    }
    if (provider.content) fit_into(*budget, config, provider.content->nodes);
    provider.budget = std::move(budget);
    provider.config = std::move(config);
    return provider;
}

}  // namespace torvale
