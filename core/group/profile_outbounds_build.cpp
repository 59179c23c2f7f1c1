#include <algorithm>
#include <iterator>
#include <utility>

#include "group/profile_outbounds.h"
#include "group/smart_book.h"
#include "options/notes.h"
#include "outbound/direct.h"
#include "outbound/refusing.h"
#include "proxy/catalogue/build_node.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

EntryPtr entry_of(std::shared_ptr<Outbound> outbound) {
    auto entry = std::make_shared<Entry>();
    entry->name = *outbound->node_info().name;
    entry->what = std::move(outbound);
    return entry;
}

// `expected` is a list of status codes as profiles write it.
Probe make_probe(std::string url, std::string_view expected, uint32_t timeout) {
    return {
        .url = std::move(url),
        .expected = parse_number_ranges(expected, UINT16_MAX).value_or(std::vector<NumberRange>()),
        .timeout = std::chrono::milliseconds(timeout)};
}

}  // namespace

Result<std::shared_ptr<ProfileOutbounds>> ProfileOutbounds::build(OutboundPlan plan,
                                                                  OutboundServices services) {
    std::shared_ptr<ProfileOutbounds> all(new ProfileOutbounds(std::move(services)));
    using Kind = OutboundKind;
    const std::shared_ptr<Outbound> built_in[] = {
        std::make_shared<DirectOutbound>(),
        std::make_shared<RefusingOutbound>("REJECT", Kind::Reject),
        std::make_shared<RefusingOutbound>("REJECT-DROP", Kind::RejectDrop),
        std::make_shared<DirectOutbound>(Kind::Compatible, "COMPATIBLE"),
        std::make_shared<RefusingOutbound>("PASS", Kind::Pass),
        std::make_shared<RefusingOutbound>("PASS-RULE", Kind::PassRule)};
    for (const auto& outbound : built_in) {
        all->nodes_.push_back(entry_of(outbound));
        TRY(all->add(all->nodes_.back()));
    }
    for (const char* name : {"REJECT-NO-DROP", "REJECT-TINYGIF", "REJECT-IMG", "REJECT-DICT",
                             "REJECT-ARRAY", "REJECT-200", "REJECT-VIDEO"})
        TRY(all->add(entry_of(std::make_shared<RefusingOutbound>(name, Kind::Reject))));
    if (plan.mesh) {
        all->nodes_.push_back(entry_of(std::move(plan.mesh)));
        TRY(all->add(all->nodes_.back()));
    }
    TRY(all->add_nodes(plan));
    for (StoredProvider& provider : plan.providers)
        all->add_provider(std::move(provider));
    GroupConfigs configs;
    for (const GroupConfig& group : plan.groups)
        configs.emplace(group.name, &group);
    for (const GroupConfig& group : plan.groups)
        all->groups_.push_back(TRY(all->add_group(configs, group.name)));
    for (const EntryPtr& group : all->groups_)
        (void)group->group()->members();  // collected here, so that nobody waits for it later
    return all;
}

Result<> ProfileOutbounds::add(EntryPtr entry) {
    const std::string& name = entry->name;
    if (!entries_.emplace(name, entry).second)
        return fail(ErrorKind::InvalidInput, "proxy " + name + " is the duplicate name");
    return {};
}

Result<> ProfileOutbounds::add_nodes(OutboundPlan& plan) {
    for (const NodeConfig& node : plan.nodes) {
        auto outbound = build_node(node, services_.nodes);
        if (outbound) {
            nodes_.push_back(entry_of(std::move(*outbound)));
            TRY(add(nodes_.back()));
            continue;
        }
        const std::string reason = outbound.error().text();
        warnings_.push_back(warn_set_aside(node.name, "proxies." + node.name, reason));
        plan.set_aside.push_back({node.name, node.type, reason});
    }
    for (auto& [name, type, reason] : plan.set_aside) {
        set_aside_->insert(name);
        auto entry = std::make_shared<Entry>();
        entry->name = name;
        entry->what = UnsupportedNode{type, reason};
        TRY(add(std::move(entry)));
    }
    return {};
}

void ProfileOutbounds::add_provider(StoredProvider stored) {
    const ProviderHealthCheck config = stored.config.health_check;
    auto provider =
        std::make_shared<ProxyProvider>(std::move(stored), services_.upkeep, services_.nodes);
    provider->check = make_check(
        [weak = std::weak_ptr(provider)] {
            const auto source = weak.lock();
            return source ? HealthCheck::Members{source->version(), source->entries()}
                          : HealthCheck::Members();
        },
        {.interval = std::chrono::seconds(config.enable && config.url ? config.interval : 0),
         .lazy = config.lazy});
    if (config.url)
        provider->check->add_target(
            {make_probe(*config.url, config.expected_status, config.timeout)}, 0s);
    providers_.push_back(std::move(provider));
}

Task<Result<Health::Measured>> ProfileOutbounds::test_member(std::shared_ptr<ProfileOutbounds> all,
                                                             EntryPtr member, Probe probe) {
    if (!all) co_return fail(ErrorKind::Cancelled);
    if (const auto own = all->time_limit_of(*member)) probe.timeout = *own;
    co_return co_await all->test(std::move(member), std::move(probe), false);
}

std::shared_ptr<HealthCheck> ProfileOutbounds::make_check(
    std::function<HealthCheck::Members()> members, HealthCheck::Settings settings) {
    // Whoever asked for a check may wait for it longer than the profile runs.
    const auto weak = weak_from_this();
    checks_.push_back(std::make_shared<HealthCheck>(
        std::move(members), settings,
        [weak](EntryPtr member, Probe probe) {
            return test_member(weak.lock(), std::move(member), std::move(probe));
        },
        [weak](const HealthCheck::Round& round) {
            const auto all = weak.lock();
            if (!all) return;
            all->learn_failures(round);
            all->tell_change();
        }));
    return checks_.back();
}

// Groups may name groups that stand below them in the profile.
Result<EntryPtr> ProfileOutbounds::add_group(const GroupConfigs& configs, const std::string& name) {
    if (const auto known = find_own(name); known && known->group()) return known;
    const GroupConfig* config = configs.at(name);
    Group::Settings settings{.empty_fallback = find_own(config->empty_fallback),
                             .set_aside = set_aside_,
                             .health_version = health_version_};
    if (services_.choice_lost)
        settings.choice_lost = [tell = services_.choice_lost, name] { tell(name); };
    if (!settings.empty_fallback || !settings.empty_fallback->outbound())
        settings.empty_fallback = find_own("COMPATIBLE");
    for (const std::string& member : config->proxies) {
        EntryPtr entry = find_own(member);
        if (!entry) entry = TRY(add_group(configs, member));
        settings.named.push_back(std::move(entry));
    }
    for (const std::string& used : config->use)
        std::ranges::copy_if(providers_, std::back_inserter(settings.providers),
                             [&](const auto& one) { return one->config().name == used; });
    add_checks(*config, settings);
    auto entry = std::make_shared<Entry>();
    entry->name = name;
    if (config->kind == GroupConfig::Kind::Smart)
        settings.sweep = make_sweep(entry, settings.probe);
    entry->what = std::make_shared<Group>(*config, std::move(settings));
    TRY(add(entry));
    return entry;
}

std::shared_ptr<HealthCheck> ProfileOutbounds::make_sweep(const EntryPtr& group,
                                                          const Probe& probe) {
    const auto sweep = make_check(
        [weak = std::weak_ptr(group)] {
            const auto entry = weak.lock();
            if (!entry) return HealthCheck::Members();
            const Group& members = *entry->group();
            return HealthCheck::Members{members.content_version(), members.members()};
        },
        {});
    sweep->add_target({probe}, 0s);
    return sweep;
}

// A group's address is tested through its named members, and through its providers' nodes together
// with whatever other groups want of those.
void ProfileOutbounds::add_checks(const GroupConfig& config, Group::Settings& settings) {
    std::optional<std::string> url = config.url;
    for (const auto& provider : settings.providers)
        if (!url) url = provider->config().health_check.url;
    settings.probe =
        make_probe(url.value_or(services_.test_url), config.expected_status, config.timeout);
    const std::chrono::seconds interval(config.interval);
    if (!settings.named.empty()) {
        settings.check =
            make_check([members = settings.named] { return HealthCheck::Members{.list = members}; },
                       {.interval = interval, .lazy = config.lazy});
        settings.check->add_target({settings.probe}, 0s);
    }
    if (!config.url) return;
    const bool is_usual = !config.proxies.empty() && config.kind != GroupConfig::Kind::Select &&
                          !config.has_own_interval;
    for (const auto& provider : settings.providers)
        if (provider->config().health_check.url != config.url)
            provider->check->add_target({settings.probe, config.filter_patterns},
                                        is_usual ? 0s : interval);
}

namespace {

// Thousands of them at once would hold the main loop.
Task<> drop_in_turns(std::vector<EntryPtr> entries) {
    constexpr size_t kInOneTurn = 10;
    while (!entries.empty()) {
        entries.resize(entries.size() - std::min(entries.size(), kInOneTurn));
        co_await Yield{};
    }
}

}  // namespace

ProfileOutbounds::~ProfileOutbounds() {
    if (!scope_) return;
    std::vector<EntryPtr> entries;
    for (auto& [name, entry] : entries_)
        entries.push_back(std::move(entry));
    for (const auto& provider : providers_)
        std::ranges::copy(provider->entries(), std::back_inserter(entries));
    scope_->spawn(drop_in_turns(std::move(entries)));
}

void ProfileOutbounds::start(const TaskScope& scope) {
    scope_ = scope;
    const auto self = shared_from_this();
    const auto run = [&](auto work) {
        scope.spawn_until_cancelled(holding(self, std::move(work)));
    };
    run(watch_choices());
    for (const auto& provider : providers_)
        run(provider->keep_up_to_date());
    for (const auto& check : checks_)
        run(check->run_periodically());
    for (const EntryPtr& entry : groups_)
        if (SmartBook* book = entry->group()->book())
            book->test_failed_ones_by(
                [scope, weak = weak_from_this(), group = std::weak_ptr(entry)] {
                    scope.spawn_until_cancelled(test_suspects(weak, group.lock()));
                });
}

}  // namespace torvale
