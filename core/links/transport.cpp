#include "links/transport.h"

#include <charconv>

#include "base/utf8.h"
#include "links/link_nodes.h"
#include "links/xhttp.h"

namespace torvale {
namespace {

constexpr std::string_view kEarlyDataHeader = "Sec-WebSocket-Protocol";

YamlSequence one_or(std::string_view text, std::string_view fallback) {
    return {text.empty() ? fallback : text};
}

Result<> read_web_socket(const LinkQuery& query, YamlMapping& node) {
    YamlMapping headers = browser_headers();
    headers.set("Host", query.first("host"));
    YamlMapping ws{{"path", query.first("path")}, {"headers", std::move(headers)}};
    settle_upgrade(node, ws);
    if (const std::string& early_data = query.first("ed"); !early_data.empty()) {
        auto bytes = parse_early_data(early_data);
        if (!bytes) return fail(ErrorKind::InvalidData, "bad WebSocket max early data size");
        set_early_data(ws, *bytes);
    }
    set_if_given(ws, "early-data-header-name", query.first("eh"));
    node.set("ws-opts", std::move(ws));
    return {};
}

void write_web_socket(const NodeView& ws, bool is_upgrade, LinkParameters& parameters) {
    add_if_given(parameters, "path", ws.text("path"));
    add_if_given(parameters, "host", ws.block("headers").first_text("host"));
    if (is_upgrade) {
        if (ws.flag("v2ray-http-upgrade-fast-open")) parameters["ed"] = "0";
        return;
    }
    if (std::string bytes = ws.text("max-early-data"); bytes != "0")
        add_if_given(parameters, "ed", std::move(bytes));
    if (std::string header = ws.text("early-data-header-name"); header != kEarlyDataHeader)
        add_if_given(parameters, "eh", std::move(header));
}

}  // namespace

std::string link_network(const NodeView& node) {
    std::string network = to_lower_utf8(node.text("network"));
    const bool is_upgrade = node.block("ws-opts").flag("v2ray-http-upgrade");
    return network == "ws" && is_upgrade ? "httpupgrade" : network;
}

Result<> read_link_transport(const LinkQuery& query, YamlMapping& node) {
    std::string network = to_lower_utf8(query.first("type"));
    if (network.empty()) network = "tcp";
    if (network == "http") {
        network = "h2";
    } else if (network == "tcp" && to_lower_utf8(query.first("headerType")) == "http") {
        network = "http";
    }
    node.set("network", network);

    const std::string &path = query.first("path"), &host = query.first("host");
    if (network == "ws" || network == "httpupgrade") return read_web_socket(query, node);
    if (network == "h2") node.set("h2-opts", make_h2_options(path, host));
    if (network == "http")
        node.set("http-opts", make_http_options(path, host, query.first("method")));
    if (network == "grpc") node.set("grpc-opts", make_grpc_options(query.first("serviceName")));
    if (network == "xhttp") node.set("xhttp-opts", read_link_xhttp(query));
    return {};
}

void write_link_transport(const NodeView& node, LinkParameters& parameters) {
    const std::string network = link_network(node);
    if (network.empty() || network == "tcp") return;
    parameters["type"] = network;
    if (network == "ws" || network == "httpupgrade") {
        write_web_socket(node.block("ws-opts"), network == "httpupgrade", parameters);
    } else if (network == "h2") {
        const NodeView h2 = node.block("h2-opts");
        parameters["type"] = "http";
        add_if_given(parameters, "path", h2.text("path"));
        add_if_given(parameters, "host", h2.first_text("host"));
    } else if (network == "http") {
        const NodeView http = node.block("http-opts");
        parameters["type"] = "tcp";
        parameters["headerType"] = "http";
        add_if_given(parameters, "path", http.first_text("path"));
        add_if_given(parameters, "host", http.block("headers").first_text("host"));
        add_if_given(parameters, "method", http.text("method"));
    } else if (network == "grpc") {
        add_if_given(parameters, "serviceName", node.block("grpc-opts").text("grpc-service-name"));
    } else if (network == "xhttp") {
        write_link_xhttp(node.block("xhttp-opts"), parameters);
    }
}

YamlMapping make_grpc_options(YamlValue service) {
    return {{"grpc-service-name", std::move(service)}};
}

YamlMapping make_h2_options(std::string_view path, std::string_view host) {
    YamlMapping options{{"path", path.empty() ? "/" : path}};
    if (!host.empty()) options.set("host", one_or(host, ""));
    return options;
}

YamlMapping make_http_options(std::string_view path, std::string_view host,
                              std::string_view method) {
    YamlMapping headers;
    if (!host.empty()) headers.set("Host", one_or(host, ""));
    YamlMapping options{{"path", one_or(path, "/")}};
    set_if_given(options, "method", method);
    options.set("headers", std::move(headers));
    return options;
}

YamlMapping browser_headers() {
    return {{"User-Agent",
             "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) "
             "Chrome/65.0.3325.162 Safari/537.36"}};
}

void settle_upgrade(YamlMapping& node, YamlMapping& ws) {
    if (*node.find("network") != YamlValue("httpupgrade")) return;
    node.set("network", "ws");
    ws.set("v2ray-http-upgrade", true);
}

void set_early_data(YamlMapping& ws, int64_t bytes) {
    if (ws.find("v2ray-http-upgrade")) {
        ws.set("v2ray-http-upgrade-fast-open", true);
    } else {
        ws.set("max-early-data", bytes);
        ws.set("early-data-header-name", kEarlyDataHeader);
    }
}

std::optional<int64_t> parse_early_data(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    int64_t bytes = 0;
    const char* end = text.data() + text.size();
    auto [stop, error] = std::from_chars(text.data(), end, bytes);
    if (error != std::errc{} || stop != end) return {};
    return bytes;
}

}  // namespace torvale
