#include "tunnel/udp_dial.h"

#include <chrono>
#include <utility>

#include "async/race.h"
#include "dial/own_sockets.h"
#include "dial/plan.h"
#include "tunnel/route_log.h"
#include "tunnel/router.h"
#include "tunnel/tcp_dial.h"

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
    const RuntimeSnapshot& snapshot = *start->snapshot;
    const Metadata& metadata = entry->metadata;
    const Route& route = entry->decision.route;
    if (const auto& own_sockets = snapshot.dial_services->own_sockets)
        CO_TRY(own_sockets->refuse_own_datagram(metadata.request.source));
    DialContext context = CO_TRY(start_dial({start, entry.get(), nullptr}, target, deadline));

    const auto proxied_download = [&] {
        return start->connections->totals(TrafficScope::Proxied).download;
    };
    const uint64_t download_before = proxied_download();
    const auto begin = Clock::now();
    metadata.trace->mark(ConnectionPhase::DialStart);
    auto session = co_await timeout(
        deadline - begin, route.outbound->open_udp(std::move(context), std::move(target.address)));
    if (session) {
        metadata.trace->mark(ConnectionPhase::DialEnd);
        co_return session;
    }
    const Error& error = session.error();
    const auto elapsed =
        std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begin);
    snapshot.outbounds->dial_failed(route, flow_of(metadata), error, elapsed,
                                    proxied_download() > download_before);
    log_failed_dial(entry->decision, metadata, error);
    report_failure(*start->connections, std::move(entry), error);
    co_return session;
}

}  // namespace torvale
