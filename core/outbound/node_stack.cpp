#include "outbound/node_stack.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "http_head/headers.h"
#include "transport/request_headers.h"
#include "transport/xhttp_client.h"

namespace torvale {

namespace {

// What the node's TLS has to be like under its transport.
Result<NodeTls> tls_under(const NodeTransport& transport, NodeTls tls) {
    // The site that JLS hides behind is there for browsers.
    if (tls.jls && !tls.alpn) tls.alpn = {"h2", "http/1.1"};
    if (const auto* web_socket = std::get_if<WebSocketSettings>(&transport)) {
        if (tls.reality)
            return fail(ErrorKind::InvalidInput, "REALITY is not supported over the ws network");
        tls.alpn = {"http/1.1"};
        const RequestHeaders headers(web_socket->headers);
        const std::string* host = headers.find("Host");
        if (tls.server_name.empty() && host) tls.server_name = *host;
    }
    if (std::holds_alternative<GrpcSettings>(transport)) tls.alpn = {"h2"};
    if (std::holds_alternative<H2Settings>(transport)) {
        if (!tls.enabled) return fail(ErrorKind::InvalidInput, "the h2 network requires tls");
        tls.alpn = {"h2"};
    }
    return tls;
}

// Many a service skips what it doesn't understand up to the next line, which strangers who write
// nodes must not write to it.
Result<> check_lines(const Endpoint& server, const NodeTls& tls) {
    const auto protocols = tls.alpn.value_or(std::vector<std::string>());
    if (http::is_field_value(server.server) &&
        std::ranges::all_of(protocols, [](const auto& text) { return http::is_field_value(text); }))
        return {};
    return fail(ErrorKind::InvalidInput, "control characters in the server's name or protocols");
}

Result<NodeServer> server_of(const NodeConfig& node, const Endpoint& server, const NodeTls& tls,
                             const NodeSupplies& supplies) {
    TRY(check_lines(server, tls));
    NodeServer end{.dial = dial_settings_of(node),
                   .address = Address::from_host_port(server.server, server.port),
                   .name = tls.server_name};
    if (!tls.enabled) return end;
    if (!supplies.tls)
        return fail(ErrorKind::Unsupported, "TLS to the node's server is not supported yet");
    end.tls = TRY(supplies.tls->get(
        TRY(to_client_options(tls, tls.alpn.value_or(std::vector<std::string>()), true))));
    return end;
}

// What the node offers within TLS says which version of HTTP its requests are of.
Result<XhttpCarrier::Server> xhttp_server_of(const NodeConfig& node, const Endpoint& server,
                                             NodeTls tls, const NodeSupplies& supplies) {
    using enum XhttpCarrier::Version;
    auto version = Http2;
    if (tls.alpn == std::vector<std::string>{"h3"}) {
        version = Http3;
        const char* refused = !tls.enabled     ? "requires TLS"
                              : tls.shadow_tls ? "does not support ShadowTLS"
                              : tls.jls        ? "does not support JLS"
                              : tls.reality    ? "does not support REALITY"
                                               : nullptr;
        if (refused) return fail(ErrorKind::InvalidInput, std::string("xhttp HTTP/3 ") + refused);
    } else if (tls.alpn == std::vector<std::string>{"http/1.1"}) {
        version = Http1;
    } else {
        tls.alpn = {"h2"};
    }
    return XhttpCarrier::Server{TRY(server_of(node, server, tls, supplies)), version};
}

Result<NodeStack> build_xhttp_stack(const NodeConfig& node, const Endpoint& server,
                                    const NodeTls& tls, const XhttpSettings& xhttp,
                                    const NodeSupplies& supplies) {
    const auto up = TRY(xhttp_server_of(node, server, tls, supplies));
    std::optional<XhttpCarrier::Server> down;
    if (const XhttpDownload* download = xhttp.download.get()) {
        if (const auto checked = check_security(download->tls); !checked)
            return fail(checked.error().kind, "xhttp download-settings " + checked.error().text());
        down = TRY(xhttp_server_of(node, download->server, download->tls, supplies));
    }
    auto way = TRY(make_xhttp_client(xhttp, up, down, tls.reality.has_value(), supplies.scope));
    return NodeStack{up.node, std::move(way)};
}

}  // namespace

NodeDialSettings dial_settings_of(const NodeConfig& node) {
    NodeDialSettings settings{.name = std::make_shared<const std::string>(node.name),
                              .dialer_proxy = node.dialer_proxy,
                              .interface_name = node.interface_name,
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
    TRY(check_security(tls));
    if (const auto* xhttp = std::get_if<XhttpSettings>(&transport))
        return build_xhttp_stack(node, server, tls, *xhttp, supplies);
    NodeServer end = TRY(server_of(node, server, TRY(tls_under(transport, tls)), supplies));
    end.name = tls.server_name;
    auto way = TRY(make_client_transport(transport, end, supplies.scope));
    return NodeStack{std::move(end), std::move(way)};
}

NodeInfo node_info_of(const NodeConfig& node, const NodeStack& stack, bool udp) {
    std::string host = stack.server.address.host_text();
    if (host.contains(':')) host = "[" + host + "]";
    return {.name = stack.server.dial.name,
            .kind = node.kind,
            .server = host + ":" + std::to_string(stack.server.address.port()),
            .ip_version = node.ip_version,
            .udp = udp};
}

}  // namespace torvale
