#include "tunnel/way_out.h"

#include <algorithm>
#include <utility>

#include "dial/mesh_route_view.h"
#include "dial/plan.h"
#include "dial/refusal.h"
#include "log/log.h"
#include "tunnel/destination.h"
#include "tunnel/route_log.h"
#include "tunnel/router.h"

namespace torvale {
namespace {

// Of a client's destination.
std::optional<IpAddress> known_address(Metadata& metadata, const RuntimeSnapshot& snapshot) {
    // Datagrams go where the client's own look-up led it. A connection is dialed by name instead.
    const bool has_led = metadata.dns_mode == DnsMode::RedirHost && metadata.destination_ip;
    if (has_led && metadata.request.network == Network::Udp) return metadata.destination_ip;
    const auto ip = hosts_address(metadata, snapshot);
    if (!ip || snapshot.dns->is_fake_ip(*ip)) return {};
    metadata.destination_ip = ip;
    metadata.dns_mode = DnsMode::Hosts;
    return ip;
}

// The address for all datagrams to a name: the one that the rules have judged, if it is one of
// them.
IpAddress pick_address(const DialPlan& plan, const std::optional<IpAddress>& judged) {
    for (const auto* list : {&plan.v4, &plan.v6})
        if (judged && std::ranges::count(*list, *judged)) return *judged;
    return plan.first;
}

// Whether anybody who reaches this inbound may choose where to go.
bool is_open_to_all(const InboundInfo& inbound) {
    constexpr InboundKind kWithoutLogin[] = {
        InboundKind::Http,  InboundKind::Https,  InboundKind::Socks4, InboundKind::Socks5,
        InboundKind::Redir, InboundKind::TProxy, InboundKind::Tun};
    return !inbound.has_logged_in && std::ranges::count(kWithoutLogin, inbound.kind) > 0;
}

bool comes_in_datagrams(const InboundRequest& request) {
    const bool has_connection = request.network == Network::Tcp || request.in_connection;
    return !has_connection || request.inbound->over_datagrams;
}

Result<DialTarget> move_into_mesh(const DialJob& job, std::string peer, IpAddress ip) {
    ConnectionEntry& entry = *job.entry;
    RouteDecision moved = TRY(route_to_mesh(*job.start->snapshot, entry.metadata, std::move(peer)));
    moved.destination_override = ip;
    moved.rules_incomplete = entry.decision.rules_incomplete;
    entry.decision = std::move(moved);
    return DialTarget{SocketAddress{ip, entry.metadata.destination_port}};
}

}  // namespace

Task<Result<>> find_route(DialJob job) {
    Metadata& metadata = job.entry->metadata;
    auto decision = co_await choose_route(job.start->snapshot.get(), &metadata);
    if (!decision) {
        const bool is_udp = metadata.request.network == Network::Udp;
        log_warning("{}: {}", is_udp ? "[UDP] Parse metadata failed" : "[Metadata] parse failed",
                    decision.error().text());
        co_return fail(std::move(decision).error());
    }
    metadata.trace->mark(ConnectionPhase::Routed);
    job.entry->decision = std::move(*decision);
    co_return Result<>{};
}

Task<Result<DialTarget>> find_target(DialJob job) {
    const RuntimeSnapshot& snapshot = *job.start->snapshot;
    Metadata& metadata = job.entry->metadata;
    const Outbound& outbound = *job.entry->decision.route.outbound;
    const NodeInfo& node = outbound.node_info();
    const bool is_as_asked = job.asked && outbound.dials_addresses();
    const bool is_udp = metadata.request.network == Network::Udp;
    const bool is_direct = outbound.is_direct(metadata.request.network);

    DialTarget target{metadata.destination()};
    if (const auto ip = job.entry->decision.destination_override)
        target.address = SocketAddress{*ip, metadata.destination_port};
    else if (is_as_asked && job.asked->to.socket())
        target.address = job.asked->to;  // whatever name a client once gave that address
    else if (const auto known = known_address(metadata, snapshot))
        target.address = SocketAddress{*known, metadata.destination_port};
    else if (is_udp && is_direct && metadata.destination_ip && !snapshot.dns->has_direct_servers())
        target.address = SocketAddress{*metadata.destination_ip, metadata.destination_port};

    MeshRouteView* mesh = mesh_for(snapshot, metadata);
    if (const SocketAddress* address = target.address.socket()) {
        if (mesh && is_direct)
            if (auto peer = mesh->peer_for_address(address->ip))
                co_return move_into_mesh(job, std::move(*peer), address->ip);
        co_return target;
    }

    const std::string& host = target.address.domain()->name;
    const bool is_mesh_name = mesh && is_direct && mesh->claim_state(host) == NameClaim::Claimed;
    std::shared_ptr<HostResolver> resolver;  // null: the outbound looks it up, or the proxy server
    if (is_as_asked) resolver = job.asked->resolver;
    if (!resolver && (is_mesh_name || (is_direct && is_udp)))
        resolver = resolver_for(snapshot, metadata);
    if (!resolver) co_return target;

    const Asker asker{
        ResolvePurpose::Direct, {}, job.asked ? job.asked->chain : nullptr, metadata.trace};
    metadata.trace->mark(ConnectionPhase::DnsStart);
    target.resolved = std::make_shared<const ResolvedAddresses>(
        CO_TRY(co_await resolver->resolve_host(host, node.ip_version, asker)));
    metadata.trace->mark(ConnectionPhase::DnsEnd);
    const DialPlan plan =
        CO_TRY(plan_dial(*target.resolved, host, node.ip_version, snapshot.dial_services->ipv6));
    if (is_mesh_name)
        for (const auto* list : {&target.resolved->v4, &target.resolved->v6})
            for (const IpAddress& ip : *list)
                if (auto peer = mesh->peer_for_network(ip))
                    co_return move_into_mesh(job, std::move(*peer), ip);
    if (is_udp)
        target.address =
            SocketAddress{pick_address(plan, metadata.destination_ip), metadata.destination_port};
    co_return target;
}

Result<DialContext> start_dial(const DialJob& job, const DialTarget& target,
                               Clock::time_point deadline) {
    const RuntimeSnapshot& snapshot = *job.start->snapshot;
    const Metadata& metadata = job.entry->metadata;
    const Outbound& outbound = *job.entry->decision.route.outbound;
    DialContext context{snapshot.dial_services};
    if (outbound.is_direct(metadata.request.network)) context.purpose = ResolvePurpose::Direct;
    if (metadata.request.mesh_own) {
        const NodeInfo& node = outbound.node_info();
        if (node.kind == OutboundKind::Mesh)
            return fail(refuse_dial(DialRefusal::Reason::DialerLoop, *node.name));
        context.keep_out_of_mesh(resolver_for(snapshot, metadata));
    } else if (metadata.request.for_script) {
        context.for_script = true;
        DialServices services = *context.services;
        services.resolver = resolver_for(snapshot, metadata);
        context.services = std::make_shared<const DialServices>(std::move(services));
    }
    // What a listener asks for in a stranger's name belongs to the stranger's connection.
    context.inbound_address =
        metadata.is_inner() ? metadata.request.inbound_address : metadata.client_peer();
    if (!metadata.is_inner() || context.inbound_address) context.source = metadata.request.source;
    context.comes_in_datagrams = comes_in_datagrams(metadata.request);
    context.for_disguise = metadata.is_inner() && context.inbound_address;
    context.for_stranger = is_open_to_all(*metadata.request.inbound) &&
                           !context.services->own_addresses->contains(metadata.request.source.ip);
    context.resolved = target.resolved;
    context.trace = metadata.trace;
    context.deadline = deadline;
    if (job.asked) {
        context.chain = job.asked->chain;
        return context;
    }
    context.chain = context.way_before();
    const NodeName& node = outbound.node_info().name;
    if (has_step(context.chain, DialStep::Kind::Node, node))
        return fail(refuse_dial(DialRefusal::Reason::DialerLoop, *node));
    return context;
}

DialAttempt begin_attempt(const DialJob& job) {
    return {*job.start->snapshot->outbounds, flow_of(job.entry->metadata)};
}

Result<ConnectionGuard> enter_table(const ConnectionStart& start,
                                    std::shared_ptr<ConnectionEntry> entry, std::string remote) {
    log_route(entry->decision, entry->metadata, start.snapshot->policy->mode);
    entry->remote = std::move(remote);
    return start.connections->add(std::move(entry), start.all_closed);
}

void report_failure(const ConnectionStart& start, std::shared_ptr<ConnectionEntry> entry,
                    const Error& error) {
    if (start.all_closed.is_cancelled() || !start.connections->is_observed()) return;
    entry->failure = describe_failure(error);
    const Outbound* outbound = entry->decision.route.outbound.get();  // null when there is no route
    if (outbound) entry->remote = outbound->node_info().server;
    start.connections->report_failure(std::move(entry));
}

}  // namespace torvale
