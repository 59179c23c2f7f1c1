#include "tunnel/udp_dial.h"

#include <utility>

#include "async/race.h"
#include "dial/own_sockets.h"
#include "dial/plan.h"
#include "tunnel/route_log.h"
#include "tunnel/router.h"

namespace torvale {
namespace {

Task<Result<IpAddress>> address_of(DialJob job, DialTarget* target, Clock::time_point deadline) {
    const RuntimeSnapshot& snapshot = *job.start->snapshot;
    const Metadata& metadata = job.entry->metadata;
    Outbound& outbound = *job.entry->decision.route.outbound;
    const std::string& host = target->address.domain()->name;
    if (!target->resolved) {
        DialContext context = CO_TRY(start_dial(job, *target, deadline));
        const auto own = CO_TRY(co_await outbound.rematch_target(std::move(context), host));
        if (own) co_return *own;
        if (metadata.destination_ip) co_return *metadata.destination_ip;
        const Asker asker{ResolvePurpose::Other, deadline, nullptr, metadata.trace};
        target->resolved = std::make_shared<const ResolvedAddresses>(
            CO_TRY(co_await resolver_for(snapshot, metadata)
                       ->resolve_host(host, outbound.node_info().ip_version, asker)));
    }
    const DialPlan plan = CO_TRY(plan_dial(*target->resolved, host, outbound.node_info().ip_version,
                                           snapshot.dial_services->ipv6));
    co_return plan.first;
}

}  // namespace

Task<Result<DialTarget>> find_udp_target(DialJob job, Clock::time_point deadline) {
    DialTarget target = CO_TRY(co_await find_target(job));
    if (!target.address.socket())
        target.address = SocketAddress{CO_TRY(co_await address_of(job, &target, deadline)),
                                       target.address.port()};
    co_return target;
}

Task<Result<std::unique_ptr<PacketSession>>> open_udp_route(const ConnectionStart* start,
                                                            std::shared_ptr<ConnectionEntry> entry,
                                                            DialTarget target,
                                                            Clock::time_point deadline) {
    const Metadata& metadata = entry->metadata;
    const Route& route = entry->decision.route;
    if (const auto& own_sockets = start->snapshot->dial_services->own_sockets)
        CO_TRY(own_sockets->refuse_own_datagram(metadata.request.source));
    const DialJob job{start, entry.get()};
    DialContext context = CO_TRY(start_dial(job, target, deadline));

    const DialAttempt attempt = begin_attempt(job);
    metadata.trace->mark(ConnectionPhase::DialStart);
    auto session =
        co_await timeout(deadline - Clock::now(),
                         route.outbound->open_udp(std::move(context), std::move(target.address)));
    if (session) {
        metadata.trace->mark(ConnectionPhase::DialEnd);
        co_return session;
    }
    attempt.report_failure(route, session.error());
    log_failed_dial(entry->decision, metadata, session.error());
    report_failure(*start->connections, std::move(entry), session.error());
    co_return session;
}

}  // namespace torvale
