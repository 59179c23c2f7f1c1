#include "tunnel/udp_dial.h"

#include <utility>

#include "async/race.h"
#include "base/host_port.h"
#include "dial/own_sockets.h"
#include "dial/plan.h"
#include "tunnel/route_log.h"
#include "tunnel/router.h"

namespace torvale {
namespace {

// Absent: the node hands the name on to its server.
Task<Result<std::optional<IpAddress>>> address_of(DialJob job, const DialTarget* target,
                                                  Clock::time_point deadline) {
    const RuntimeSnapshot& snapshot = *job.start->snapshot;
    const Metadata& metadata = job.entry->metadata;
    Outbound& outbound = *job.entry->decision.route.outbound;
    const std::string& host = target->address.domain()->name;
    DialContext context = CO_TRY(start_dial(job, *target, deadline));
    const auto own = CO_TRY(co_await outbound.rematch_target(std::move(context), host));
    if (own) co_return own;
    if (metadata.destination_ip || !outbound.dials_addresses()) co_return metadata.destination_ip;
    const IpStrategy strategy = outbound.node_info().ip_version;
    const Asker asker{ResolvePurpose::Other, deadline, nullptr, metadata.trace};
    const ResolvedAddresses found =
        CO_TRY(co_await resolver_for(snapshot, metadata)->resolve_host(host, strategy, asker));
    co_return CO_TRY(plan_dial(found, host, strategy, snapshot.dial_services->ipv6)).first;
}

}  // namespace

Task<Result<DialTarget>> find_udp_target(DialJob job, Clock::time_point deadline) {
    DialTarget target = CO_TRY(co_await find_target(job));
    if (target.address.domain())
        if (const auto ip = CO_TRY(co_await address_of(job, &target, deadline)))
            target.address = SocketAddress{*ip, target.address.port()};
    co_return target;
}

Task<Result<UdpUpstream>> open_udp_upstream(const ConnectionStart* start,
                                            std::shared_ptr<ConnectionEntry> entry,
                                            DialTarget target, Clock::time_point deadline,
                                            const TunnelDial* asked) {
    Metadata& metadata = entry->metadata;
    const Route& route = entry->decision.route;
    const auto& own_sockets = start->snapshot->dial_services->own_sockets;
    if (own_sockets && !metadata.request.in_connection)
        CO_TRY(own_sockets->refuse_own_datagram(metadata.request.source));
    const DialJob job{start, entry.get(), asked};
    DialContext context = CO_TRY(start_dial(job, target, deadline));
    context.for_datagrams = true;
    const SocketAddress* only_peer = asked ? target.address.socket() : nullptr;
    if (only_peer && route.outbound->is_direct(Network::Udp)) {
        DialServices services = *context.services;
        services.socket_defaults.only_peer = *only_peer;  // so that a closed port shows at once
        context.services = std::make_shared<const DialServices>(std::move(services));
    }

    const DialAttempt attempt = begin_attempt(job);
    metadata.trace->mark(ConnectionPhase::DialStart);
    auto session = co_await timeout(deadline - Clock::now(),
                                    route.outbound->open_udp(std::move(context), target.address));
    if (!session) {
        attempt.report_failure(route, session.error());
        log_failed_dial(entry->decision, metadata, session.error());
        co_return fail(std::move(session).error());
    }
    metadata.trace->mark(ConnectionPhase::DialEnd);

    if (const SocketAddress* address = target.address.socket())
        metadata.destination_ip = address->ip;
    const auto server = parse_host_port(route.outbound->node_info().server);
    auto guard =
        CO_TRY(enter_table(*start, std::move(entry), std::string(server ? server->host : "")));
    co_return UdpUpstream{std::move(*session), std::move(guard)};
}

}  // namespace torvale
