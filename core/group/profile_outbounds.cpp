#include "group/profile_outbounds.h"

#include <algorithm>
#include <utility>

#include "dial/refusal.h"
#include "group/connection_lesson.h"
#include "group/late_outcome.h"
#include "group/smart_book.h"

namespace torvale {
namespace {

using Millis = std::chrono::milliseconds;

std::optional<Millis> patience_with(const Group& group, const std::string& member) {
    const auto patience = group.book()->patience(member);
    if (!patience) return {};
    return std::chrono::duration_cast<Millis>(*patience);
}

}  // namespace

EntryPtr ProfileOutbounds::find_own(std::string_view name) const {
    const auto found = entries_.find(name);
    return found == entries_.end() ? nullptr : found->second;
}

EntryPtr ProfileOutbounds::find(std::string_view name) const {
    if (auto own = find_own(name)) return own;
    for (const auto& provider : providers_)
        if (auto entry = provider->find(name)) return entry;
    return nullptr;
}

bool ProfileOutbounds::contains(std::string_view name) const {
    const auto entry = find(name);
    return entry && !entry->unsupported();
}

RouteResolution ProfileOutbounds::resolve(std::string_view target, const FlowKey& flow, Use use) {
    const EntryPtr entry = find(target);
    return entry ? resolve(entry, flow, use) : UnknownTarget{};
}

RouteResolution ProfileOutbounds::resolve(EntryPtr entry, const FlowKey& flow, Use use) {
    Route route;
    std::optional<bool> udp;
    for (size_t steps = 0; steps <= entries_.size(); ++steps) {
        if (const auto* unsupported = entry->unsupported())
            return Error(
                ErrorKind::Unsupported,
                "proxy " + entry->name + " is not supported by this core: " + unsupported->reason);
        if (use == Use::Connect) {
            route.chain.push_back(entry->name);
            route.provider_chain.push_back(entry->provider);
        }
        if (Group* group = entry->group()) {
            if (!udp) udp = carries_udp(group->config());
            if (use == Use::Connect) group->used();
            auto member = group->choose(use == Use::Connect ? &flow : nullptr);
            if (!member) return member.error();
            entry = std::move(*member);
            if (use == Use::Connect && group->book()) {
                route.may_retry = true;
                route.patience = patience_with(*group, entry->name);
                choices_stirred_.wake_all();
            }
            continue;
        }
        const auto& outbound = std::get<std::shared_ptr<Outbound>>(entry->what);
        const OutboundKind kind = outbound->node_info().kind;
        if (kind == OutboundKind::Pass) return PassRoute{};
        if (kind == OutboundKind::PassRule) return PassRuleRoute{};
        if (kind == OutboundKind::Rematch) return RematchRoute{outbound};
        route.outbound = outbound;
        route.udp = udp.value_or(outbound->node_info().udp);
        std::ranges::reverse(route.chain);
        std::ranges::reverse(route.provider_chain);
        return route;
    }
    return Error(ErrorKind::Other, "proxy groups are nested too deep");
}

// The groups on the way that learn, the innermost first, with the members that they chose.
std::vector<ProfileOutbounds::SmartStep> ProfileOutbounds::smart_steps(const Route& route) const {
    std::vector<SmartStep> steps;
    for (size_t i = 1; i < route.chain.size(); ++i)
        if (const auto entry = find(route.chain[i]); entry && entry->group())
            if (entry->group()->book()) steps.push_back({entry, i, route.chain[i - 1]});
    return steps;
}

std::optional<Route> ProfileOutbounds::next_member(std::span<const Route> tried,
                                                   const FlowKey& flow, const Error& error) {
    const Route& last = tried.back();
    const auto steps = smart_steps(last);
    if (steps.empty() || !tells_of_member(error)) return {};
    const SmartStep& step = steps.front();
    std::vector<std::string> names;
    for (const Route& route : tried)
        for (size_t i = 1; i < route.chain.size(); ++i)
            if (route.chain[i] == step.group->name) names.push_back(route.chain[i - 1]);
    for (const EntryPtr& member : step.group->group()->others_than(names)) {
        const auto found = resolve(member, flow, Use::Connect);
        if (const auto* route = std::get_if<Route>(&found)) return join(*route, last, step);
    }
    return {};
}

// The way of another member, which goes on as the failed one did from the group outwards.
Route ProfileOutbounds::join(Route member, const Route& failed, const SmartStep& step) const {
    member.may_retry = true;
    member.patience = patience_with(*step.group->group(), member.chain.back());
    std::optional<bool> udp;
    for (size_t i = failed.chain.size(); i-- > step.place && !udp;)
        if (const auto entry = find(failed.chain[i]); entry && entry->group())
            udp = carries_udp(entry->group()->config());
    if (udp) member.udp = *udp;
    member.chain.insert(member.chain.end(), failed.chain.begin() + long(step.place),
                        failed.chain.end());
    member.provider_chain.resize(member.chain.size());
    return member;
}

EntryPtr ProfileOutbounds::node_of(const Route& route) const {
    for (const auto& provider : providers_)
        if (provider->config().name == route.provider_chain.front())
            return provider->find(route.chain.front());
    return find_own(route.chain.front());
}

bool ProfileOutbounds::has_moved_on(const Route& way, const FlowKey& flow) {
    const auto found = resolve(way.chain.back(), flow, Use::Connect);
    const auto* now = std::get_if<Route>(&found);
    if (!now || (now->chain.front() == way.chain.front() &&
                 now->provider_chain.front() == way.provider_chain.front()))
        return false;
    const auto is_alive = [&](const Route& route) {
        const EntryPtr node = node_of(route);
        const EntryPtr group = route.chain.size() > 1 ? find(route.chain[1]) : nullptr;
        return !node || !group || !group->group() || node->health.is_alive(group->group()->url());
    };
    const bool spreads = std::ranges::any_of(now->chain, [&](const std::string& name) {
        const EntryPtr entry = find(name);
        return entry && entry->group() &&
               entry->group()->config().kind == GroupConfig::Kind::LoadBalance;
    });
    return is_alive(*now) && (!spreads || !is_alive(way));
}

void ProfileOutbounds::dial_failed(const Route& route, const FlowKey& flow,
                                   const DialFailure& failure) {
    using Blame = SmartBook::Blame;
    Blame blame = Blame::MemberOrNetwork;
    if (is_refused_by_server(failure.error))
        blame = Blame::Destination;
    else if (!tells_of_member(failure.error))
        return;
    else if (failure.was_overtaken || is_connection_refused(failure.error))
        blame = Blame::Member;
    const std::string destination = destination_key(flow);
    for (const SmartStep& step : smart_steps(route))
        step.group->group()->book()->failed(
            {step.member, destination, failure.began, failure.ended, blame});
    if (blame != Blame::Destination) count_dial(route.chain, false);
    choices_stirred_.wake_all();
}

void ProfileOutbounds::count_dial(const std::vector<std::string>& chain, bool succeeded) {
    for (const std::string& name : chain) {
        const auto entry = find(name);
        Group* group = entry ? entry->group() : nullptr;
        if (!group) continue;
        if (succeeded)
            group->dial_succeeded();
        else
            group->dial_failed();
    }
}

std::unique_ptr<Stream> ProfileOutbounds::dial_succeeded(const Route& route, Millis elapsed,
                                                         std::unique_ptr<Stream> stream) {
    for (const SmartStep& step : smart_steps(route))
        step.group->group()->book()->connected(step.member, elapsed);
    if (const auto node = downloaded_node(route)) node->was_used = true;
    const auto counts = [&](const std::string& name) {
        const auto entry = find(name);
        return entry && entry->group() &&
               entry->group()->config().kind != GroupConfig::Kind::Select;
    };
    if (std::ranges::none_of(route.chain, counts)) return stream;
    if (!stream->is_outcome_pending()) {
        count_dial(route.chain, true);
        return stream;
    }
    return std::make_unique<LateOutcome>(
        std::move(stream), [weak = weak_from_this(), chain = route.chain](const Error* error) {
            const auto all = weak.lock();
            if (all && (!error || tells_of_member(*error))) all->count_dial(chain, !error);
        });
}

std::shared_ptr<RouteFollower> ProfileOutbounds::follow(const Route& route, const FlowKey& flow) {
    auto steps = smart_steps(route);
    std::string destination = destination_key(flow);
    if (steps.empty() || destination.empty() || !scope_) return nullptr;
    std::vector<ConnectionLesson::Learner> learners;
    for (SmartStep& step : steps)
        learners.push_back({std::move(step.group), std::move(step.member)});
    return std::make_shared<ConnectionLesson>(std::move(learners), std::move(destination), *scope_);
}

}  // namespace torvale
