#include "tunnel/router.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "base/domain_name.h"
#include "base/random.h"
#include "dial/mesh_route_view.h"
#include "dial/refusal.h"
#include "dns/script_hooks.h"
#include "log/log.h"
#include "tunnel/destination.h"
#include "tunnel/route_log.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using Use = OutboundRegistry::Use;

constexpr auto kPatience = 5s;  // with the DNS, and with the mesh

Result<RouteDecision> decide(std::string target, RouteResolution resolution,
                             std::optional<MatchedRule> rule) {
    RouteDecision decision{std::move(target), std::move(rule)};
    if (auto* route = std::get_if<Route>(&resolution)) {
        decision.route = std::move(*route);
        return decision;
    }
    if (auto* rematch = std::get_if<RematchRoute>(&resolution)) {
        const NodeInfo& node = rematch->outbound->node_info();
        decision.target = *node.name;
        decision.route.chain = {*node.name};
        decision.route.provider_chain = {node.provider};
        decision.route.outbound = std::move(rematch->outbound);
        return decision;
    }
    if (auto* error = std::get_if<Error>(&resolution)) return fail(std::move(*error));
    return fail(refuse_dial(DialRefusal::Reason::UnknownNode, std::move(decision.target)));
}

Result<RouteDecision> route_to(const RuntimeSnapshot& snapshot, const Metadata& metadata,
                               std::string target) {
    auto resolution = snapshot.outbounds->resolve(target, flow_of(metadata), Use::Connect);
    return decide(std::move(target), std::move(resolution), {});
}

// Whether a name belongs to the mesh. Waits while that is being settled; if it takes too long, the
// mesh has to deal with the connection.
Task<Result<bool>> is_claimed(MeshRouteView* mesh, std::string name) {
    const auto deadline = Clock::now() + kPatience;
    bool was_withdrawn = false;
    do {
        const NameClaim claim = mesh->claim_state(name);
        if (claim == NameClaim::Claimed) co_return true;
        if (claim == NameClaim::NotClaimed) {
            if (!was_withdrawn) co_return false;
            co_return fail(ErrorKind::NotConnected, "tailnet claim was withdrawn during handover");
        }
        was_withdrawn |= claim == NameClaim::Withdrawn;
        (void)co_await timeout(deadline - Clock::now(), mesh->claims_changed());  // the clock tells
    } while (Clock::now() < deadline);
    co_return true;
}

// One connection's way through the rules, answering what they ask for.
class RuleWalk {
  public:
    RuleWalk(const RuntimeSnapshot& snapshot, Metadata& metadata)
        : snapshot_(snapshot),
          metadata_(metadata),
          matcher_(snapshot.rules->start()),
          host_(normalize_domain_name(metadata.best_host())) {
        input_.request = &metadata.request;
        input_.host = host_;
        if (!metadata.sniff_host.empty() && !metadata.host.empty()) {
            other_host_ = normalize_domain_name(metadata.host);
            input_.other_host = other_host_;
        }
        input_.http = metadata.http.get();
        if (!metadata.special_rules.empty()) matcher_->restart(metadata.special_rules);
    }

    Task<Result<RouteDecision>> run() {
        auto decision = co_await walk();
        metadata_.geo = matcher_->take_lookups();
        if (decision) decision->rules_incomplete = matcher_->is_incomplete();
        co_return decision;
    }

  private:
    Task<Result<RouteDecision>> walk() {
        for (;;) {
            input_.destination_ip = metadata_.destination_ip;
            input_.resolved = metadata_.resolved;
            input_.process = metadata_.process.get();
            input_.process_looked_up = metadata_.process_looked_up;
            input_.rematch_name = metadata_.rematch_name;
            input_.script_results = script_results_;

            RuleVerdict verdict = matcher_->next(input_);
            if (auto* match = std::get_if<RuleMatch>(&verdict)) {
                if (auto decision = take(std::move(*match))) co_return std::move(*decision);
            } else if (auto* script = std::get_if<NeedScript>(&verdict)) {
                const bool matches = co_await run_script(std::move(script->name));
                script_results_.emplace_back(script->number, matches);
            } else if (std::holds_alternative<NeedProcess>(verdict)) {
                co_await find_process(&snapshot_, &metadata_);
            } else if (std::holds_alternative<NeedResolve>(verdict)) {
                co_await resolve();
                MeshRouteView* mesh = mesh_for(snapshot_, metadata_);
                if (!mesh || !metadata_.destination_ip) continue;
                if (auto peer = mesh->peer_for_network(*metadata_.destination_ip))
                    co_return route_to_mesh(snapshot_, metadata_, std::move(*peer));
            } else {
                if (without_udp_) log_left_directly(metadata_, *without_udp_);
                co_return route_to(snapshot_, metadata_, "DIRECT");
            }
        }
    }

    // Nothing when the match doesn't count; the matcher then stands where to go on.
    std::optional<Result<RouteDecision>> take(RuleMatch match) {
        auto resolution = look_at(match.target);
        if (auto* rematch = std::get_if<RematchRoute>(&resolution)) {
            if (start_again(*rematch->outbound)) return {};
        } else if (std::holds_alternative<PassRuleRoute>(resolution)) {
            if (match.in_sub_rule) {
                matcher_->skip_match();
                return {};
            }
            match.target = "REJECT";
            resolution = look_at(match.target);
        } else if (is_passed_over(resolution)) {
            if (match.in_sub_rule)
                matcher_->leave_sub_rule();
            else
                matcher_->skip_match();
            return {};
        }
        if (std::holds_alternative<Route>(resolution))
            resolution =
                snapshot_.outbounds->resolve(match.target, flow_of(metadata_), Use::Connect);
        return decide(std::move(match.target), std::move(resolution), std::move(match.rule));
    }

    RouteResolution look_at(std::string_view target) {
        return snapshot_.outbounds->resolve(target, flow_of(metadata_), Use::Peek);
    }

    bool is_passed_over(const RouteResolution& resolution) {
        if (auto* route = std::get_if<Route>(&resolution)) {
            if (metadata_.request.network != Network::Udp || route->udp) return false;
            if (metadata_.dns_in_clear) return false;  // it comes again over TCP
            without_udp_ = route->outbound;
            return true;
        }
        return std::holds_alternative<PassRoute>(resolution) ||
               std::holds_alternative<UnknownTarget>(resolution);
    }

    // False when the connection has been at this node before.
    bool start_again(const Outbound& rematch) {
        const RematchTarget& next = *rematch.as_rematch();
        if (!next.rematch_name.empty()) metadata_.rematch_name = next.rematch_name;
        if (!next.sub_rule.empty()) metadata_.special_rules = next.sub_rule;
        const std::string& name = *rematch.node_info().name;
        if (std::ranges::find(visited_, name) != visited_.end()) {
            log_warning("[Rule] rematch cycle detected on {}", name);
            return false;
        }
        visited_.push_back(name);
        matcher_->restart(metadata_.special_rules);
        return true;
    }

    Task<> resolve() {
        metadata_.resolved = true;
        const std::string& host = metadata_.host;
        if (host.empty()) co_return;
        const Asker asker{ResolvePurpose::Rule, Clock::now() + kPatience, {}, metadata_.trace};
        metadata_.trace->mark(ConnectionPhase::DnsStart);
        auto found = co_await timeout(
            kPatience,
            resolver_for(snapshot_, metadata_)->resolve_host(host, IpStrategy::Dual, asker));
        metadata_.trace->mark(ConnectionPhase::DnsEnd);
        if (!found) {
            const bool is_late = found.error().kind == ErrorKind::TimedOut;
            log_debug("[DNS] resolve {} error: {}", host,
                      is_late ? "timeout" : found.error().text());
            co_return;
        }
        const auto& best = found->v4.empty() ? found->v6 : found->v4;
        metadata_.destination_ip.reset();
        if (!best.empty()) metadata_.destination_ip = best[random_below(best.size())];
        metadata_.resolved_addresses = std::move(found->v4);
        metadata_.resolved_addresses.insert(metadata_.resolved_addresses.end(), found->v6.begin(),
                                            found->v6.end());
        log_debug("[DNS] {} --> {}", host,
                  metadata_.destination_ip ? metadata_.destination_ip->text() : "<nil>");
    }

    Task<bool> run_script(std::string name) {
        if (metadata_.is_inner()) return false;
        return snapshot_.scripts->rule_script_matches(std::move(name), describe_to_script());
    }

    RuleScriptQuery describe_to_script() const {
        const InboundRequest& request = metadata_.request;
        RuleScriptQuery query;
        query.host = metadata_.best_host();
        if (query.host.empty() && metadata_.destination_ip)
            query.host = metadata_.destination_ip->text();
        query.protocol = request.network == Network::Udp ? "UDP" : "TCP";
        if (metadata_.http) {
            query.protocol = metadata_.http->url.starts_with("https:") ? "HTTPS" : "HTTP";
            query.url = metadata_.http->url;
            query.user_agent = metadata_.http->user_agent;
        }
        query.destination_port = metadata_.destination_port;
        query.source = request.source;
        if (request.inbound_address) query.listen_port = request.inbound_address->port;
        if (metadata_.process) query.process_path = metadata_.process->path;
        if (metadata_.resolved) {
            query.dns_result = metadata_.resolved_addresses;
            if (query.dns_result->empty() && metadata_.destination_ip)
                query.dns_result->push_back(*metadata_.destination_ip);
        }
        return query;
    }

    const RuntimeSnapshot& snapshot_;
    Metadata& metadata_;
    std::unique_ptr<RuleMatcher> matcher_;
    std::string host_;
    std::string other_host_;
    RuleMatchInput input_;
    std::vector<std::pair<uint32_t, bool>> script_results_;
    std::vector<std::string> visited_;       // re-match nodes
    std::shared_ptr<Outbound> without_udp_;  // that a matching rule led to; null: none yet
};

}  // namespace

MeshRouteView* mesh_for(const RuntimeSnapshot& snapshot, const Metadata& metadata) {
    if (metadata.request.mesh_own || !metadata.special_proxy.empty()) return nullptr;
    return snapshot.mesh.get();
}

std::shared_ptr<HostResolver> resolver_for(const RuntimeSnapshot& snapshot,
                                           const Metadata& metadata) {
    if (metadata.request.mesh_own && snapshot.mesh_resolver) return snapshot.mesh_resolver;
    return metadata.request.for_script ? snapshot.scriptless_resolver : snapshot.resolver;
}

Result<RouteDecision> route_to_mesh(const RuntimeSnapshot& snapshot, const Metadata& metadata,
                                    std::string peer) {
    auto decision = route_to(snapshot, metadata, kMeshOutbound);
    if (decision) decision->rule = MatchedRule{false, 0, "Tailscale", std::move(peer)};
    return decision;
}

Task<> find_process(const RuntimeSnapshot* snapshot, Metadata* metadata) {
    if (std::exchange(metadata->process_looked_up, true)) co_return;
    metadata->process = co_await snapshot->processes->find(
        metadata->request.network, metadata->request.source, metadata->client_peer());
}

Task<Result<RouteDecision>> choose_route(const RuntimeSnapshot* snapshot, Metadata* metadata) {
    if (!metadata->special_proxy.empty())
        co_return route_to(*snapshot, *metadata, metadata->special_proxy);
    if (const auto ip = hosts_address(*metadata, *snapshot)) {
        metadata->destination_ip = ip;
        metadata->resolved = true;
    }
    const RoutingPolicy policy = *snapshot->policy;
    if (policy.find_process == FindProcessMode::Always) co_await find_process(snapshot, metadata);
    if (policy.find_process == FindProcessMode::Off) metadata->process_looked_up = true;

    if (MeshRouteView* mesh = mesh_for(*snapshot, *metadata)) {
        const std::string& name = metadata->best_host();
        if (!name.empty() && CO_TRY(co_await is_claimed(mesh, name)))
            co_return route_to_mesh(*snapshot, *metadata, name);
        if (metadata->destination_ip)
            if (auto peer = mesh->peer_for_address(*metadata->destination_ip))
                co_return route_to_mesh(*snapshot, *metadata, std::move(*peer));
    }
    switch (policy.mode) {
        case TunnelMode::Global:
            co_return route_to(*snapshot, *metadata, "GLOBAL");
        case TunnelMode::Direct:
            co_return route_to(*snapshot, *metadata, "DIRECT");
        case TunnelMode::Rule:
            break;
    }
    RuleWalk walk(*snapshot, *metadata);
    co_return co_await walk.run();
}

}  // namespace torvale
