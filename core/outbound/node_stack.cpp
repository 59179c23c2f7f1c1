#include "outbound/node_stack.h"

#include <utility>

namespace torvale {

Task<Result<std::unique_ptr<Stream>>> NodeStack::open(DialContext context) const {
    if (!tls) co_return co_await dial_node_server(dial, std::move(context), server);
    auto secured = CO_TRY(co_await open_tls([&] { return dial_node_server(dial, context, server); },
                                            tls, server.host_text(), context));
    if (context.trace) context.trace->mark(ConnectionPhase::DialEnd);
    co_return std::move(secured.stream);
}

NodeDialSettings dial_settings_of(const NodeConfig& node) {
    NodeDialSettings settings{.name = std::make_shared<const std::string>(node.name),
                              .dialer_proxy = node.dialer_proxy,
                              .interface_name = node.interface_name,
                              .fast_open = node.tfo,
                              .multipath = node.mptcp,
                              .ip_version = node.ip_version};
    if (node.routing_mark) settings.routing_mark = node.routing_mark;
    return settings;
}

Result<NodeStack> build_stack(const NodeConfig& node, const Endpoint& server, const NodeTls& tls,
                              const NodeSupplies& supplies) {
    return build_stack(node, server, tls, PlainTransport(), supplies);
}

Result<NodeStack> build_stack(const NodeConfig& node, const Endpoint& server, const NodeTls& tls,
                              const NodeTransport& transport, const NodeSupplies& supplies) {
    if (!std::holds_alternative<PlainTransport>(transport))
        return fail(ErrorKind::Unsupported, "this core can't dial over the node's network yet");
    NodeStack stack{.dial = dial_settings_of(node),
                    .server = Address::from_host_port(server.server, server.port)};
    if (!tls.enabled) return stack;
    if (!supplies.tls)
        return fail(ErrorKind::Unsupported, "TLS to the node's server is not supported yet");
    stack.tls = TRY(supplies.tls->get(
        TRY(to_client_options(tls, tls.alpn.value_or(std::vector<std::string>()), true))));
    return stack;
}

NodeInfo node_info_of(const NodeConfig& node, const NodeStack& stack, bool udp) {
    std::string host = stack.server.host_text();
    if (host.contains(':')) host = "[" + host + "]";
    return {.name = stack.dial.name,
            .kind = node.kind,
            .server = host + ":" + std::to_string(stack.server.port()),
            .ip_version = node.ip_version,
            .udp = udp};
}

}  // namespace torvale
