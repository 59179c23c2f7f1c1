#include "tunnel/connector.h"

#include <utility>

#include "log/log.h"
#include "tunnel/dialer.h"
#include "tunnel/route_log.h"
#include "tunnel/router.h"

namespace torvale {
namespace {

// The address that really was reached, else the node's server.
std::string remote_text(const Stream& stream, const Outbound& outbound) {
    const auto peer = stream.peer_address();
    return peer ? peer->ip.text() : outbound.node_info().server;
}

void report_failure(ConnectionTable& connections, Metadata metadata, RouteDecision decision,
                    const Error& error) {
    const Outbound* outbound = decision.route.outbound.get();  // null when there is no route
    std::string server = outbound ? outbound->node_info().server : "";
    auto entry = std::make_shared<ConnectionEntry>(std::move(metadata), std::move(decision),
                                                   std::move(server));
    entry->failure = describe_failure(error);
    connections.report_failure(std::move(entry));
}

Task<Result<std::unique_ptr<Stream>>> route_and_dial(const ConnectionStart* start,
                                                     Metadata* metadata, RouteDecision* decision,
                                                     const TunnelDial* asked) {
    *decision = CO_TRY(co_await route(start, metadata));
    co_return co_await dial(
        {start->snapshot.get(), start->connections.get(), metadata, decision, asked});
}

}  // namespace

Error all_were_closed() {
    return {ErrorKind::Cancelled, "every connection was closed while this one was dialing"};
}

Task<Result<RouteDecision>> route(const ConnectionStart* start, Metadata* metadata) {
    auto decision = co_await choose_route(start->snapshot.get(), metadata);
    if (decision)
        metadata->trace->mark(ConnectionPhase::Routed);
    else
        log_warning("[Metadata] parse failed: {}", decision.error().text());
    co_return decision;
}

Result<Upstream> enter(const ConnectionStart& start, Metadata metadata, RouteDecision decision,
                       std::unique_ptr<Stream> stream) {
    log_route(decision, metadata, start.snapshot->policy->mode);
    std::string remote = remote_text(*stream, *decision.route.outbound);
    auto guard =
        start.connections->add(std::make_shared<ConnectionEntry>(
                                   std::move(metadata), std::move(decision), std::move(remote)),
                               start.all_closed);
    if (!guard) return fail(all_were_closed());
    return Upstream{std::move(stream), std::move(*guard)};
}

Task<Result<Upstream>> connect(ConnectionStart start, Metadata metadata, const TunnelDial* asked) {
    RouteDecision decision;
    auto stream = co_await route_and_dial(&start, &metadata, &decision, asked);
    if (!stream) {
        if (!asked && start.connections->is_observed())
            report_failure(*start.connections, std::move(metadata), std::move(decision),
                           stream.error());
        co_return fail(std::move(stream).error());
    }
    Upstream upstream =
        CO_TRY(enter(start, std::move(metadata), std::move(decision), std::move(*stream)));
    start.connections->publish(upstream.guard.entry());
    co_return upstream;
}

}  // namespace torvale
