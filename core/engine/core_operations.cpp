#include <fmt/format.h>

#include <algorithm>
#include <tuple>

#include "async/race.h"
#include "base/host_port.h"
#include "engine/core_engine.h"
#include "engine/engine_error.h"
#include "geo/geo_databases.h"
#include "group/health_check.h"
#include "group/profile_outbounds.h"
#include "log/log.h"
#include "resources/rule_providers.h"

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

// "address:port" each, with brackets around an IPv6 address.
std::vector<SocketAddress> parse_servers(const std::vector<std::string>& texts) {
    std::vector<SocketAddress> servers;
    for (const std::string& text : texts) {
        const auto parts = parse_host_port(text);
        const auto ip = parts ? IpAddress::parse(parts->host) : std::nullopt;
        if (ip)
            servers.push_back({*ip, parts->port});
        else
            log_warning("[DNS] updateDns: invalid address {}", text);
    }
    return servers;
}

}  // namespace

Task<Result<SelectionResult>> CoreEngine::select_member(std::string group, std::string member,
                                                        uint8_t origin) {
    if (!session_ || !session_->applied) co_return fail(refusal(Reason::NotApplied));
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
    if (session_ && session_->applied && session_->applied->proxies->chosen(group).empty())
        announce(SelectionChanged{group, ""}, 0);
}

std::vector<ProviderView> CoreEngine::providers() const {
    std::vector<ProviderView> views;
    if (!session_ || !session_->applied) return views;
    for (const auto& provider : session_->applied->rule_providers->list())
        views.push_back(view_of(*provider));
    for (const auto& provider : session_->applied->proxies->providers())
        views.push_back(view_of(*provider));
    std::ranges::sort(views, {},
                      [](const ProviderView& view) { return std::tie(view.name, view.kind); });
    return views;
}

std::shared_ptr<ProxyProvider> CoreEngine::proxy_provider(std::string_view name) const {
    if (session_ && session_->applied)
        for (const auto& provider : session_->applied->proxies->providers())
            if (provider->config().name == name) return provider;
    return nullptr;
}

std::shared_ptr<Provider> CoreEngine::provider(ProviderView::Kind kind,
                                               std::string_view name) const {
    if (kind == ProviderView::Kind::Proxy) return proxy_provider(name);
    if (session_ && session_->applied)
        for (const auto& provider : session_->applied->rule_providers->list())
            if (provider->config().name == name) return provider;
    return nullptr;
}

Result<std::shared_ptr<Provider>> CoreEngine::idle_provider(ProviderView::Kind kind,
                                                            const std::string& name) const {
    auto found = provider(kind, name);
    if (!found) return fail(refusal(Reason::UnknownProvider, name));
    if (found->is_updating()) return fail(refusal(Reason::ProviderUpdating, name));
    return found;
}

// Another profile has providers of its own, which ask anew.
Task<Result<>> CoreEngine::while_applied(Task<Result<>> update) const {
    const Token profile = session_->applied->token;
    auto outcome = co_await race(std::move(update), profile.wait());
    if (outcome.index() == 1) co_return fail(ErrorKind::Cancelled, "superseded");
    co_return std::get<0>(std::move(outcome));
}

Task<Result<>> CoreEngine::update_provider(ProviderView::Kind kind, std::string name) {
    const auto provider = CO_TRY(idle_provider(kind, name));
    co_return co_await while_applied(provider->update());
}

Task<Result<>> CoreEngine::load_provider(ProviderView::Kind kind, std::string name,
                                         std::string content) {
    const auto provider = CO_TRY(idle_provider(kind, name));
    co_return co_await while_applied(provider->load(std::move(content)));
}

Task<Result<>> CoreEngine::check_provider(std::string name) {
    const auto provider = proxy_provider(name);
    if (!provider) co_return fail(refusal(Reason::UnknownProvider, std::move(name)));
    co_await provider->check->run_once();
    co_return Result<>{};
}

ResourceUsage CoreEngine::resource_usage() const {
    ResourceUsage usage;
    if (!session_ || !session_->applied) return usage;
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

void CoreEngine::network_changed(NetworkChange change) {
    const auto snapshot = running_->get();
    if (change.dns_servers) {
        log_info("[DNS] updateDns {}", fmt::join(*change.dns_servers, ","));
        system_servers_ = parse_servers(*change.dns_servers);
        if (snapshot) snapshot->dns->replace_system_servers(*system_servers_);
    }
    if (change.interface_changed) tunnel_->connections().close_all();
    if (snapshot) {
        snapshot->dns->network_changed();
        snapshot->dns->clear_cache();
    }
    if (session_ && session_->applied) session_->applied->proxies->forget_lessons();
    if (!change.interface_changed) return;
    if (snapshot) snapshot->outbounds->drop_sessions(OutboundRegistry::Change::Link);
    bump_stamp(true);
}

void CoreEngine::set_pressure(int32_t level) {
    if (session_) session_->watchdog->request(level);
}

void CoreEngine::release_memory() {
    if (const auto snapshot = running_->get())
        snapshot->outbounds->drop_sessions(OutboundRegistry::Change::Memory);
}

}  // namespace torvale
