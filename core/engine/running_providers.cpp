#include "engine/running_providers.h"

#include <algorithm>
#include <tuple>

#include "async/race.h"
#include "engine/applied_profile.h"
#include "engine/engine_error.h"
#include "group/profile_outbounds.h"
#include "outbound/health_check.h"
#include "providers/rule_providers.h"

namespace torvale {
namespace {

using Reason = EngineRefusal::Reason;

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

}  // namespace

std::vector<ProviderView> RunningProviders::list() const {
    std::vector<ProviderView> views;
    const AppliedProfile* applied = applied_();
    if (!applied) return views;
    for (const auto& provider : applied->rule_providers->list())
        views.push_back(view_of(*provider));
    for (const auto& provider : applied->proxies->providers())
        views.push_back(view_of(*provider));
    std::ranges::sort(views, {},
                      [](const ProviderView& view) { return std::tie(view.name, view.kind); });
    return views;
}

Task<Result<>> RunningProviders::update(Kind kind, std::string name) const {
    co_return co_await run(kind, std::move(name), [](Provider& one) { return one.update(); });
}

Task<Result<>> RunningProviders::load(Kind kind, std::string name, std::string content) const {
    co_return co_await run(kind, std::move(name),
                           [&content](Provider& one) { return one.load(content); });
}

// Another profile may be applied meanwhile. Then its provider does the same, if it has the same
// source.
Task<Result<>> RunningProviders::run(Kind kind, std::string name, Change change) const {
    auto provider = CO_TRY(find_idle_provider(applied_(), kind, name));
    for (;;) {
        auto outcome = co_await race(change(*provider), applied_()->token.wait());
        if (outcome.index() == 0) co_return std::get<0>(std::move(outcome));
        for (;; co_await sleep(std::chrono::milliseconds(100))) {
            const AppliedProfile* now = applied_();
            const bool goes_on = now && !now->token.is_cancelled();  // else the core ends
            const auto next = goes_on ? find_provider(now, kind, name) : nullptr;
            if (!next || !next->has_source_of(*provider))
                co_return fail(ErrorKind::Cancelled, "superseded");
            provider = next;
            if (!provider->is_updating()) break;  // as it looks after its file at first
        }
    }
}

Task<Result<>> RunningProviders::check(std::string name) const {
    const auto provider = find_proxy_provider(applied_(), name);
    if (!provider) co_return fail(refusal(Reason::UnknownProvider, std::move(name)));
    co_await provider->check->run_once();
    co_return Result<>{};
}

}  // namespace torvale
