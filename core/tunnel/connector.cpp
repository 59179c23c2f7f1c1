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

Task<Result<std::unique_ptr<Stream>>> route_and_dial(const ConnectionStart* start,
                                                     Metadata* metadata, RouteDecision* decision,
                                                     const TunnelDial* asked) {
    auto route = co_await choose_route(start->snapshot.get(), metadata);
    if (!route) {
        log_warning("[Metadata] parse failed: {}", route.error().text());
        co_return fail(std::move(route).error());
    }
    metadata->trace->mark(ConnectionPhase::Routed);
    *decision = std::move(*route);
    co_return co_await dial(
        {start->snapshot.get(), start->connections.get(), metadata, decision, asked});
}

}  // namespace

Error all_were_closed() {
    return {ErrorKind::Cancelled, "every connection was closed while this one was dialing"};
}

Task<Result<Upstream>> connect(ConnectionStart start, Metadata metadata, const TunnelDial* asked) {
    RouteDecision decision;
    auto stream = co_await route_and_dial(&start, &metadata, &decision, asked);
    ConnectionTable& connections = *start.connections;
    if (!stream) {
        if (!asked && connections.is_observed()) {
            std::string server = decision.route.outbound
                                     ? decision.route.outbound->node_info().server
                                     : std::string();
            auto entry = std::make_shared<ConnectionEntry>(std::move(metadata), std::move(decision),
                                                           std::move(server));
            entry->failure = describe_failure(stream.error());
            connections.report_failure(std::move(entry));
        }
        co_return fail(std::move(stream).error());
    }
    log_route(decision, metadata, start.snapshot->policy->mode);
    std::string remote = remote_text(**stream, *decision.route.outbound);
    auto listed = connections.add(std::make_shared<ConnectionEntry>(
                                      std::move(metadata), std::move(decision), std::move(remote)),
                                  start.all_closed);
    if (!listed) co_return fail(all_were_closed());
    listed->publish();
    co_return Upstream{std::move(*stream), std::move(*listed)};
}

}  // namespace torvale
