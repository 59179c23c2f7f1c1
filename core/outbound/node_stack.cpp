#include "outbound/node_stack.h"

#include <utility>

namespace torvale {
namespace {

TlsClientOptions options_of(const NodeTls& tls) {
    return {.server_name = tls.server_name,
            .name_cert_verify = tls.name_cert_verify,
            .certificate_pin = tls.certificate_pin,
            .skip_cert_verify = tls.skip_cert_verify,
            .alpn = tls.alpn.value_or(std::vector<std::string>{}),
            .client_certificate = tls.client_certificate,
            .client_key = tls.client_key};
}

}  // namespace

Task<Result<std::unique_ptr<Stream>>> NodeStack::open(DialContext context) const {
    for (bool is_retry = false;; is_retry = true) {
        auto socket = CO_TRY(co_await dial_node_server(dial, context, server));
        if (!tls) co_return socket;
        auto secured = co_await tls->connect(std::move(socket), server.host_text(), context);
        if (secured) {
            if (context.trace) context.trace->mark(ConnectionPhase::DialEnd);
            co_return std::move(secured->stream);
        }
        if (is_retry || !secured.error().find<TlsRetry>()) co_return fail(secured.error());
    }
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
                              TlsConnectors* connectors) {
    NodeStack stack{.dial = dial_settings_of(node),
                    .server = Address::from_host_port(server.server, server.port)};
    if (!tls.enabled) return stack;
    if (!connectors)
        return fail(ErrorKind::Unsupported, "TLS to the node's server is not supported yet");
    stack.tls = TRY(connectors->get(options_of(tls)));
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
