#include "options/node_transport.h"

#include <fmt/format.h>

#include "base/text.h"

namespace torvale {
namespace {

WebSocketSettings read_web_socket(SectionReader& node) {
    WebSocketSettings ws;
    auto reader = node.section("ws-opts");
    if (!reader) return ws;
    ws.path = reader->text("path");
    ws.headers = reader->text_map("headers");
    ws.max_early_data = reader->lenient_number<uint32_t>("max-early-data");
    ws.early_data_header = reader->text("early-data-header-name");
    ws.raw_upgrade = reader->flag("v2ray-http-upgrade");
    ws.raw_upgrade_fast_open = reader->flag("v2ray-http-upgrade-fast-open");
    return ws;
}

GrpcSettings read_grpc(SectionReader& node) {
    GrpcSettings grpc;
    auto reader = node.section("grpc-opts");
    if (!reader) return grpc;
    grpc.service_name = reader->text("grpc-service-name");
    grpc.user_agent = reader->text("grpc-user-agent");
    grpc.ping_interval = reader->lenient_number<uint32_t>("ping-interval");
    grpc.max_connections = reader->lenient_number<uint32_t>("max-connections");
    grpc.min_streams = reader->lenient_number<uint32_t>("min-streams");
    grpc.max_streams = reader->lenient_number<uint32_t>("max-streams");
    return grpc;
}

H2Settings read_h2(SectionReader& node) {
    auto reader = node.section("h2-opts");
    if (!reader) return {};
    return {reader->texts("host"), reader->text("path")};
}

HttpHeadSettings read_http_head(SectionReader& node) {
    auto reader = node.section("http-opts");
    if (!reader) return {};
    return {reader->text("method"), reader->texts("path"), reader->text_list_map("headers")};
}

NodeTransport read_chosen(SectionReader& reader, std::string_view network, const Endpoint& server,
                          const NodeTls& tls) {
    if (network == "mkcp" || network == "kcp" || network == "mekya")
        throw OptionRefusal(fmt::format("network '{}' is not supported by this core", network));
    if (network == "grpc") return read_grpc(reader);
    if (network == "h2") return read_h2(reader);
    if (network == "http") return read_http_head(reader);
    if (network == "xhttp") return read_xhttp(reader, server, tls);
    if (network != "ws" && network != "httpupgrade") return PlainTransport();
    WebSocketSettings ws = read_web_socket(reader);
    ws.raw_upgrade |= network == "httpupgrade";
    return ws;
}

}  // namespace

NodeTransport read_transport(SectionReader& reader, const Endpoint& server, const NodeTls& tls) {
    const std::string network = to_lower(reader.text("network"));

    // Blocks of other transports may stay in an entry.
    for (auto block : {"ws-opts", "h2-opts", "http-opts", "grpc-opts", "xhttp-opts"})
        (void)reader.find(block);
    NodeTransport transport = read_chosen(reader, network, server, tls);
    reader.not_applied("ws-path", "it was removed. WebSocket uses ws-opts.path");
    reader.not_applied("ws-headers", "it was removed. WebSocket uses ws-opts.headers");
    return transport;
}

}  // namespace torvale
