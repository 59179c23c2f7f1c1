#include "group/named_dialer.h"

#include <utility>

#include "dial/refusal.h"
#include "outbound/dial_attempt.h"

namespace torvale {
namespace {

FlowKey flow_to(const Address& to) {
    FlowKey flow;
    if (to.domain())
        flow.host = to.domain()->name;
    else
        flow.destination_ip = to.socket()->ip;
    flow.destination_port = to.port();
    return flow;
}

Result<Route> route_through(OutboundRegistry& outbounds, const std::string& name,
                            const FlowKey& flow) {
    const auto found = outbounds.resolve(name, flow, OutboundRegistry::Use::Connect);
    if (const auto* route = std::get_if<Route>(&found)) return *route;
    if (const auto* rematch = std::get_if<RematchRoute>(&found)) {
        const NodeInfo& node = rematch->outbound->node_info();
        return Route{.outbound = rematch->outbound,
                     .chain = {*node.name},
                     .provider_chain = {node.provider}};
    }
    if (std::holds_alternative<UnknownTarget>(found))
        return fail(refuse_dial(DialRefusal::Reason::UnknownNode, name));
    const auto* error = std::get_if<Error>(&found);
    if (error && error->kind == ErrorKind::Unsupported && !outbounds.contains(name))
        return fail(refuse_dial(DialRefusal::Reason::QuarantinedNode, name));
    return fail(ErrorKind::Other, name + " cannot be dialed");
}

}  // namespace

Task<Result<std::unique_ptr<Stream>>> NamedDialer::dial_tcp(std::string name, DialContext context,
                                                            Address to) {
    const auto outbounds = outbounds_.lock();
    if (!outbounds) co_return fail(refuse_dial(DialRefusal::Reason::UnknownNode, name));
    const FlowKey flow = flow_to(to);
    const Route route = CO_TRY(route_through(*outbounds, name, flow));
    const DialAttempt attempt(*outbounds, flow);
    auto stream = co_await route.outbound->dial_tcp(std::move(context), to);
    if (stream) co_return attempt.report_success(route, std::move(*stream));
    report_circle(stream.error());
    attempt.report_failure(route, stream.error());
    co_return stream;
}

Task<Result<std::unique_ptr<PacketSession>>> NamedDialer::open_udp(std::string name,
                                                                   DialContext context,
                                                                   Address first) {
    const auto outbounds = outbounds_.lock();
    if (!outbounds) co_return fail(refuse_dial(DialRefusal::Reason::UnknownNode, name));
    const FlowKey flow = flow_to(first);
    const Route route = CO_TRY(route_through(*outbounds, name, flow));
    if (!route.udp) co_return fail(refuse_dial(DialRefusal::Reason::UdpUnsupported, name));
    const DialAttempt attempt(*outbounds, flow);
    auto session = co_await route.outbound->open_udp(std::move(context), first);
    if (session) co_return session;
    report_circle(session.error());
    attempt.report_failure(route, session.error());
    co_return session;
}

void NamedDialer::report_circle(const Error& error) const {
    const auto* refusal = error.find<DialRefusal>();
    if (events_ && refusal && refusal->reason == DialRefusal::Reason::DialerLoop)
        events_->deliver(DialerLoop{refusal->subject});
}

}  // namespace torvale
