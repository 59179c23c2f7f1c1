#include <fmt/format.h>

#include <algorithm>
#include <tuple>

#include "async/race.h"
#include "engine/applied_settings.h"
#include "engine/core_session.h"
#include "engine/engine_error.h"
#include "geo/geo_databases.h"
#include "group/profile_outbounds.h"
#include "log/log.h"
#include "mitm/script_services/user_scripts.h"
#include "outbound/health_check.h"
#include "providers/geo_updater.h"
#include "providers/rule_providers.h"
#include "tunnel/tunnel.h"

namespace torvale {

using Reason = EngineRefusal::Reason;

namespace {

// What both kinds have.
ProviderView common_view(const auto& provider, ProviderView::Kind kind) {
    ProviderView view{.name = provider.config().name, .kind = kind};
    if (std::holds_alternative<ProviderFetch>(provider.config().source))
        view.vehicle = ProviderView::Vehicle::Http;
    else if (!provider.file())
        view.vehicle = ProviderView::Vehicle::Inline;
    if (provider.file()) view.path = provider.file()->text();
    view.updated_at = provider.updated_at();
    return view;
}

ProviderView view_of(const RuleProvider& provider) {
    const RuleProviderConfig& config = provider.config();
    const auto& set = provider.loaded().set;
    ProviderView view = common_view(provider, ProviderView::Kind::Rule);
    if (set) view.count = set->rule_count;
    const auto behavior = config.behavior || !set ? config.behavior : set->behavior();
    if (behavior) view.behavior = word_of(*behavior);
    const auto format = config.format ? config.format : provider.loaded().format;
    if (format) view.format = word_of(*format);
    return view;
}

ProviderView view_of(const ProxyProvider& provider) {
    const ProviderHealthCheck& check = provider.config().health_check;
    ProviderView view = common_view(provider, ProviderView::Kind::Proxy);
    view.count = provider.entries().size();
    view.subscription = provider.subscription();
    view.test_url = check.url.value_or("");
    view.expected_status = check.expected_status;
    return view;
}

std::shared_ptr<ProxyProvider> find_proxy_provider(const AppliedProfile* applied,
                                                   std::string_view name) {
    if (applied)
        for (const auto& provider : applied->proxies->providers())
            if (provider->config().name == name) return provider;
    return nullptr;
}

std::shared_ptr<Provider> find_provider(const AppliedProfile* applied, ProviderView::Kind kind,
                                        std::string_view name) {
    if (kind == ProviderView::Kind::Proxy) return find_proxy_provider(applied, name);
    if (applied)
        for (const auto& provider : applied->rule_providers->list())
            if (provider->config().name == name) return provider;
    return nullptr;
}

Result<std::shared_ptr<Provider>> find_idle_provider(const AppliedProfile* applied,
                                                     ProviderView::Kind kind,
                                                     const std::string& name) {
    auto found = find_provider(applied, kind, name);
    if (!found) return fail(refusal(Reason::UnknownProvider, name));
    if (found->is_updating()) return fail(refusal(Reason::ProviderUpdating, name));
    return found;
}

// Another profile has providers of its own, which ask anew.
Task<Result<>> while_applied(Token profile, Task<Result<>> update) {
    auto outcome = co_await race(std::move(update), profile.wait());
    if (outcome.index() == 1) co_return fail(ErrorKind::Cancelled, "superseded");
    co_return std::get<0>(std::move(outcome));
}

}  // namespace

Task<Result<SelectionResult>> CoreEngine::select_member(std::string group, std::string member,
                                                        uint8_t origin) {
    if (!applied()) co_return fail(refusal(Reason::NotApplied));
    const auto proxies = session_->applied->proxies;
    const auto selections = session_->selections;
    const std::string before = proxies->chosen(group);
    const bool changed = CO_TRY(proxies->select(group, member));
    if (member != before) announce(SelectionChanged{group, member}, origin);
    SelectionResult result{changed, last_change_};
    co_await selections->set(group, std::move(member));
    if (co_await proxies->revive_chosen(std::move(group))) result.changed = true;
    co_return result;
}

// Groups of a profile before may still be at work for its connections.
void CoreEngine::tell_lost_choice(const std::string& group) {
    if (applied() && applied()->proxies->chosen(group).empty())
        announce(SelectionChanged{group, ""}, 0);
}

std::vector<ProviderView> CoreEngine::providers() const {
    std::vector<ProviderView> views;
    if (!applied()) return views;
    for (const auto& provider : session_->applied->rule_providers->list())
        views.push_back(view_of(*provider));
    for (const auto& provider : session_->applied->proxies->providers())
        views.push_back(view_of(*provider));
    std::ranges::sort(views, {},
                      [](const ProviderView& view) { return std::tie(view.name, view.kind); });
    return views;
}

Task<Result<>> CoreEngine::update_provider(ProviderView::Kind kind, std::string name) {
    const auto provider = CO_TRY(find_idle_provider(applied(), kind, name));
    co_return co_await while_applied(applied()->token, provider->update());
}

Task<Result<>> CoreEngine::load_provider(ProviderView::Kind kind, std::string name,
                                         std::string content) {
    const auto provider = CO_TRY(find_idle_provider(applied(), kind, name));
    co_return co_await while_applied(applied()->token, provider->load(std::move(content)));
}

Task<Result<>> CoreEngine::check_provider(std::string name) {
    const auto provider = find_proxy_provider(applied(), name);
    if (!provider) co_return fail(refusal(Reason::UnknownProvider, std::move(name)));
    co_await provider->check->run_once();
    co_return Result<>{};
}

std::shared_ptr<ResourceFetcher> CoreEngine::fetcher() const {
    return session_ ? session_->upkeep.fetcher : nullptr;
}

ResourceUsage CoreEngine::resource_usage() const {
    ResourceUsage usage;
    if (!applied()) return usage;
    usage.geo = session_->geo->usage();
    for (const auto& provider : session_->applied->rule_providers->list()) {
        usage.rule_sets++;
        if (const auto& set = provider->loaded().set) usage.rule_set_memory += set->memory();
    }
    return usage;
}

Result<> CoreEngine::start_geo_update(GeoKind kind) {
    TRY(ready());
    if (session_->geo_updater->start(kind)) return {};
    return fail(refusal(Reason::GeoUpdating, std::string(name_of(kind))));
}

void CoreEngine::disable_rules(std::span<const std::pair<uint32_t, bool>> rules) {
    const auto snapshot = running_->get();
    if (!snapshot) return;
    bool changed = false;
    for (const auto& [index, is_disabled] : rules)
        changed |= snapshot->rules->disable(index, is_disabled);
    if (changed) bump_stamp(false);
}

// What ran over the old network is dead, but for what runs inside a tunnel that moves to the new
// one.
void CoreEngine::close_stranded_connections() {
    ConnectionTable& connections = tunnel_->connections();
    const auto listed = connections.list();
    const auto goes_on = [](const std::shared_ptr<const ConnectionEntry>& entry) {
        const Outbound* outbound = entry->decision.route.outbound.get();
        return outbound && outbound->follows_network();
    };
    if (std::ranges::none_of(listed, goes_on)) return connections.close_all();
    for (const auto& entry : listed)
        if (!goes_on(entry)) connections.close(entry->number);
}

void CoreEngine::network_changed(NetworkChange change) {
    const auto snapshot = running_->get();
    if (change.dns_servers) {
        log_info("[DNS] updateDns {}", fmt::join(*change.dns_servers, ","));
        host_.dns_servers = parse_dns_servers(*change.dns_servers);
        if (snapshot) snapshot->dns->replace_system_servers(*host_.dns_servers);
    }
    if (change.interface_changed) close_stranded_connections();
    if (snapshot) {
        snapshot->dns->network_changed();
        snapshot->dns->clear_cache();
    }
    scripts_->fire("network-changed");
    if (applied()) applied()->proxies->forget_lessons();
    if (!change.interface_changed) return;
    if (snapshot) snapshot->outbounds->drop_sessions(OutboundRegistry::Change::Link);
    bump_stamp(true);
}

void CoreEngine::set_pressure(int32_t level) {
    if (session_) session_->services.watchdog->request(level);
}

void CoreEngine::release_memory() {
    if (const auto snapshot = running_->get())
        snapshot->outbounds->drop_sessions(OutboundRegistry::Change::Memory);
}

}  // namespace torvale
