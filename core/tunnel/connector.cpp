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

Task<Result<Upstream>> route_and_connect(const ConnectionStart* start,
                                         std::shared_ptr<ConnectionEntry> entry,
                                         const TunnelDial* asked) {
    CO_TRY(co_await find_route(start, entry.get()));
    co_return co_await connect_route(start, std::move(entry), asked);
}

}  // namespace

void report_failure(ConnectionTable& connections, std::shared_ptr<ConnectionEntry> entry,
                    const Error& error) {
    if (!connections.is_observed()) return;
    entry->failure = describe_failure(error);
    const Outbound* outbound = entry->decision.route.outbound.get();  // null when there is no route
    if (outbound) entry->remote = outbound->node_info().server;
    connections.report_failure(std::move(entry));
}

Error all_were_closed() {
    return {ErrorKind::Cancelled, "every connection was closed while this one was dialing"};
}

Task<Result<>> find_route(const ConnectionStart* start, ConnectionEntry* entry) {
    auto decision = co_await choose_route(start->snapshot.get(), &entry->metadata);
    if (!decision) {
        const bool is_udp = entry->metadata.request.network == Network::Udp;
        log_warning("{}: {}", is_udp ? "[UDP] Parse metadata failed" : "[Metadata] parse failed",
                    decision.error().text());
        co_return fail(std::move(decision).error());
    }
    entry->metadata.trace->mark(ConnectionPhase::Routed);
    entry->decision = std::move(*decision);
    co_return Result<>{};
}

Task<Result<Upstream>> connect_route(const ConnectionStart* start,
                                     std::shared_ptr<ConnectionEntry> entry,
                                     const TunnelDial* asked) {
    auto stream = CO_TRY(co_await dial({start, entry.get(), asked}));
    log_route(entry->decision, entry->metadata, start->snapshot->policy->mode);
    entry->remote = remote_text(*stream, *entry->decision.route.outbound);
    auto guard = start->connections->add(std::move(entry), start->all_closed);
    if (!guard) co_return fail(all_were_closed());
    co_return Upstream{std::move(stream), std::move(*guard)};
}

Task<Result<Upstream>> connect(ConnectionStart start, std::shared_ptr<ConnectionEntry> entry,
                               const TunnelDial* asked) {
    auto upstream = co_await route_and_connect(&start, entry, asked);
    if (upstream)
        start.connections->publish(entry);
    else if (!asked && !start.all_closed.is_cancelled())
        report_failure(*start.connections, std::move(entry), upstream.error());
    co_return upstream;
}

}  // namespace torvale
