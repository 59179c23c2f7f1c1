/*
 * Turns the nodes of a provider into entries and swaps them for new ones after an update. The slow
 * part, reading, building and matching names, runs in prepare() off the main loop, and the Install
 * that it returns puts the result in place. The entries, their lists by pattern and the size they
 * are charged for are made together by make() and replaced together by install(). Lists have to be
 * registered with list_matching() before updates begin, since prepare() works on a copy of the
 * patterns.
 */
#include "providers/proxy_provider.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "async/runtime.h"
#include "base/byte_budget.h"
#include "log/log.h"
#include "outbound/health_check.h"
#include "providers/provider_filter.h"
#include "proxy/catalogue/build_node.h"
#include "regex/name_filter.h"

namespace torvale {
namespace {

// A node that was refused or can't be built still becomes an entry, with its name, type and
// reason, so one broken node neither fails the others nor vanishes from the list.
EntryPtr make_entry(const NodeEntry& node, const std::string& provider,
                    const NodeSupplies& supplies) {
    auto entry = std::make_shared<Entry>();
    entry->provider = provider;
    if (const auto* refused = std::get_if<RefusedNode>(&node.node)) {
        entry->name = refused->name;
        entry->what = UnsupportedNode{refused->type, refused->reason};
        return entry;
    }
    const auto& config = std::get<NodeConfig>(node.node);
    entry->name = config.name;
    auto outbound = build_node(config, supplies);
    if (outbound)
        entry->what = std::move(*outbound);
    else
        entry->what = UnsupportedNode{config.type, outbound.error().text()};
    return entry;
}

std::vector<EntryPtr> make_entries(const std::vector<NodeEntry>& nodes, const std::string& provider,
                                   const NodeSupplies& supplies) {
    std::vector<EntryPtr> entries;
    entries.reserve(nodes.size());
    for (const NodeEntry& node : nodes)
        entries.push_back(make_entry(node, provider, supplies));
    return entries;
}

// Keeps the order of the entries, not that of the patterns, and takes an entry once however many
// patterns match it. The lists share the entries with `all` by pointer, so health recorded through
// one shows in the others.
std::vector<EntryPtr> choose(const std::vector<EntryPtr>& entries,
                             const std::vector<Pattern>& patterns) {
    if (patterns.empty()) return entries;
    NameFilter filter(patterns);
    std::vector<EntryPtr> chosen;
    std::ranges::copy_if(entries, std::back_inserter(chosen),
                         [&](const EntryPtr& one) { return filter.matches(one->name); });
    return chosen;
}

}  // namespace

// The size is the settings times the number of nodes, plus the names, plus 64 and the name for
// each place in a list. Without settings, nodes `one` and `two` count 6, and a list with both adds
// 2 * 67, which makes 140.
Result<ProxyProvider::Entries> ProxyProvider::make(const std::vector<NodeEntry>& nodes,
                                                   const ProxyProviderConfig& config,
                                                   const NodeSupplies& supplies,
                                                   const Patterns& patterns) {
    Entries entries{
        make_entries(nodes, config.name, supplies), {}, size_of_settings(config) * nodes.size()};
    for (const EntryPtr& entry : entries.all)
        entries.size += entry->name.size();
    for (const std::vector<Pattern>& some : patterns)
        TRY(entries.add_list(some));
    return entries;
}

// Holds this provider alone against the whole budget, so make() can stop early; budget_->set() is
// where the budget shared with other providers comes in. On failure the list and its size have
// already been added, so the caller has to drop or replace the entries.
Result<> ProxyProvider::Entries::add_list(const std::vector<Pattern>& patterns) {
    constexpr uint64_t kPlace = 64;  // what a member takes in a group, without its name
    matching.push_back(choose(all, patterns));
    for (const EntryPtr& entry : matching.back())
        size += kPlace + entry->name.size();
    return ByteBudget(NodeBudget::kMost).spend(size);
}

// The base is initialized first and reads stored.config, which is moved into config_ only after
// that.
ProxyProvider::ProxyProvider(StoredProvider stored, Services services, NodeSupplies supplies)
    : Provider({.kind = ResourceKind::ProxyProvider,
                .name = stored.config.name,
                .file = stored.file,
                .interval = std::chrono::seconds(stored.config.interval)},
               std::get_if<ProviderFetch>(&stored.config.source), std::move(services)),
      config_(std::make_shared<const ProxyProviderConfig>(std::move(stored.config))),
      supplies_(std::move(supplies)),
      budget_(std::move(stored.budget)),
      subscription_(stored.subscription) {
    if (!stored.content) return;
    // add_list() is the only step of make() that can fail, and without patterns it isn't called,
    // so the result is taken unchecked.
    install(*make(stored.content->nodes, *config_, supplies_, {}));
    set_version(std::move(stored.content->digest), stored.content->updated_at);
}

size_t ProxyProvider::list_matching(std::vector<Pattern> patterns) {
    auto fits = entries_.add_list(patterns);
    if (fits) fits = budget_->set(config_->name, entries_.size);
    patterns_.push_back(std::move(patterns));
    if (!fits) {
        log_warning("[Provider] {} stays without nodes, as too many groups have them: {}",
                    config_->name, fits.error().text());
        // One empty list for each number given out so far, this one included, keeps matching()
        // within bounds.
        install({.all = {}, .matching = {patterns_.size(), std::vector<EntryPtr>()}});
        (void)budget_->set(config_->name, 0);
    }
    return patterns_.size() - 1;
}

void ProxyProvider::install(Entries entries) {
    // by_name_ and entries_ still hold the entries of before, so this has to come ahead of the
    // steps below. Health is moved and not copied, which keeps an update quick after many tests.
    for (const EntryPtr& entry : entries.all)
        if (const auto before = find(entry->name)) {
            entry->health = std::move(before->health);  // until the tests that follow
            entry->was_used = before->was_used;
        }
    entries_ = std::move(entries);
    // The keys are views into the names of the old entries, which the map's own pointers keep
    // alive until it is cleared here.
    by_name_.clear();
    // Of entries with the same name the first is the one found, as emplace() doesn't replace.
    for (const EntryPtr& entry : entries_.all)
        by_name_.emplace(entry->name, entry);
    ++version_;
}

EntryPtr ProxyProvider::find(std::string_view name) const {
    const auto found = by_name_.find(name);
    return found == by_name_.end() ? nullptr : found->second;
}

Task<Result<YamlMapping>> ProxyProvider::definition(std::string node) const {
    // Captures copies and not `this`, as the provider may change or go while the work runs beside
    // the main loop.
    return run_blocking([config = config_, home = services().home, file = file(), digest = digest(),
                         node = std::move(node)]() -> Result<YamlMapping> {
        for (const YamlValue& entry : TRY(load_provider_entries(*config, *home, file, digest))) {
            const YamlValue* name = entry.mapping()->find("name");
            if (name && name->text() && *name->text() == node) return *entry.mapping();
        }
        return fail(ErrorKind::NotFound);
    });
}

Task<Result<ProxyProvider::Install>> ProxyProvider::prepare(Reader read) {
    auto entries = CO_TRY(co_await run_heavy([config = config_, supplies = supplies_,
                                              patterns = patterns_,
                                              read = std::move(read)]() -> Result<Entries> {
        return make(TRY(read_provider_nodes(*config, TRY(read()))), *config, supplies, patterns);
    }));
    // The new size is booked before anything is replaced: if it doesn't fit, the update ends here
    // and the entries of before stay.
    CO_TRY(budget_->set(config_->name, entries.size));
    co_return Install([this, entries = std::move(entries)]() mutable {
        install(std::move(entries));
        if (check) check->run_now();
    });
}

Task<> ProxyProvider::take_headers(HeaderList headers) {
    for (const auto& [name, value] : headers)
        if (name == "subscription-userinfo") co_await keep_subscription(value);
}

Task<> ProxyProvider::keep_subscription(std::string text) {
    // Too long a text leaves the earlier info as it was, in memory and on disk.
    if (text.size() > kLongestSubscriptionInfo) {
        log_warning(
            "[Provider] {} ignore oversized subscription-userinfo: length limit exceeded (limit {} "
            "bytes)",
            config_->name, kLongestSubscriptionInfo);
        co_return;
    }
    // Parsed before the text is moved into the task below. If saving fails, the info still holds
    // for this run.
    subscription_ = parse_subscription_info(text);
    const auto kept = co_await run_blocking(
        [home = services().home, file = *file(), text = std::move(text)]() -> Result<> {
            TRY(home->save(TRY(subscription_file_of(file, *home)), as_bytes(text)));
            return {};
        });
    if (!kept)
        log_debug("[Provider] {} keep subscription info: {}", config_->name, kept.error().text());
}

}  // namespace torvale
