#include "proxy/vmess/share_link.h"

#include <algorithm>

#include "base/base64.h"
#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "json/json.h"
#include "links/stream_node.h"
#include "links/transport.h"
#include "yaml/json.h"
#include "yaml/scalar.h"

// There are two forms: a URL, and a JSON object in base64, which alone can say that a node logs in
// the old way.
namespace torvale {
namespace {

std::string text_of(const YamlMapping& json, std::string_view name) {
    const YamlValue* value = json.find(name);
    return value ? scalar_text(*value).value_or("") : "";
}

YamlValue copy_of(const YamlMapping& json, std::string_view name, YamlValue fallback = {}) {
    const YamlValue* value = json.find(name);
    return value ? *value : fallback;
}

std::string write_query(const LinkQuery& query) {
    const std::multimap<std::string, std::string> sorted(query.pairs.begin(), query.pairs.end());
    std::string text;
    for (const auto& [name, value] : sorted)
        text += (text.empty() ? "" : "&") + percent_encode_query(name) + "=" +
                percent_encode_query(value);
    return text;
}

struct WebSocketPath {
    std::string path;
    LinkQuery query;
    std::string fragment;  // with its "#"

    static WebSocketPath parse(std::string_view text) {
        const size_t hash = std::min(text.find('#'), text.size());
        const auto parts = split_once(text.substr(0, hash), "?");
        return {std::string(parts ? parts->first : text.substr(0, hash)),
                LinkQuery::parse(parts ? parts->second : ""), std::string(text.substr(hash))};
    }
    std::string text() const {
        return path + (query.pairs.empty() ? "" : "?" + write_query(query)) + fragment;
    }
};

// The path may end in "?ed=2048", which tells the size of early data and isn't part of it.
void read_path(const std::string& text, YamlMapping& ws) {
    if (!text.empty()) ws.set("path", text);
    WebSocketPath path = WebSocketPath::parse(text);
    if (auto bytes = parse_early_data(path.query.first("ed"))) {
        set_early_data(ws, *bytes);
        path.query.remove("ed");
        ws.set("path", path.text());
    }
    set_if_given(ws, "early-data-header-name", path.query.first("eh"));
}

std::string write_path(const NodeView& ws, bool is_upgrade) {
    std::string early_data = ws.text("max-early-data");
    if (early_data == "0") early_data.clear();
    if (is_upgrade) early_data = ws.flag("v2ray-http-upgrade-fast-open") ? "0" : "";
    if (early_data.empty()) return ws.text("path");
    WebSocketPath path = WebSocketPath::parse(ws.text("path"));
    path.query.pairs.emplace_back("ed", std::move(early_data));
    return path.text();
}

std::optional<std::string> read_network(const YamlMapping& json) {
    const YamlValue* written = json.find("net");
    if (!written || !written->text()) return {};
    if (text_of(json, "type") == "http") return "http";
    return parse_link_network(*written->text());
}

void read_transport(const YamlMapping& json, const std::string& network, YamlMapping& node) {
    const std::string host = text_of(json, "host"), path = text_of(json, "path");
    if (network == "h2") node.set("h2-opts", make_h2_options(path, host));
    if (network == "http") node.set("http-opts", make_http_options(path, host, ""));
    if (network == "xhttp") node.set("xhttp-opts", YamlMapping{{"path", path}, {"host", host}});
    if (network == "grpc") node.set("grpc-opts", make_grpc_options(copy_of(json, "path")));
    if (network == "ws" || network == "httpupgrade") {
        YamlMapping ws{{"path", "/"}}, headers;
        settle_upgrade(node, ws);
        read_path(path, ws);
        set_if_given(headers, "Host", host);
        ws.set("headers", std::move(headers));
        node.set("ws-opts", std::move(ws));
    }
}

Result<> decode_json(const YamlMapping& json, LinkNodes& nodes) {
    const YamlValue* name = json.find("ps");
    if (!name || !scalar_text(*name)) return fail(ErrorKind::InvalidData, "the node has no name");
    const std::string cipher = text_of(json, "scy");
    const bool says_old_login = !text_of(json, "aid").empty();  // many write "" for 0
    const std::string tls = to_lower_utf8(text_of(json, "tls"));
    YamlMapping node{{"name", text_of(json, "ps")},
                     {"type", "vmess"},
                     {"server", copy_of(json, "add")},
                     {"port", copy_of(json, "port")},
                     {"uuid", copy_of(json, "id")},
                     {"alterId", says_old_login ? copy_of(json, "aid") : 0},
                     {"udp", true},
                     {"xudp", true},
                     {"tls", tls.ends_with("tls") || is_yes(tls)},
                     {"skip-cert-verify", false},
                     {"cipher", cipher.empty() ? "auto" : cipher}};
    set_if_given(node, "servername", text_of(json, "sni"));
    const auto network = read_network(json);
    if (network) node.set("network", *network);
    if (json.find("tls")) {
        set_list_if_given(node, "alpn", text_of(json, "alpn"));
        set_if_given(node, "client-fingerprint", text_of(json, "fp"));
    }
    if (network) read_transport(json, *network, node);
    nodes.add(std::move(node));
    return {};
}

void write_json_transport(const NodeView& node, std::map<std::string, std::string>& json) {
    const std::string network = link_network(node);
    if (network == "http") {
        const NodeView http = node.block("http-opts");
        json["type"] = "http";
        json["host"] = http.block("headers").joined_texts("host");
        json["path"] = http.first_text("path");
    } else if (network == "grpc") {
        json["net"] = "grpc";
        json["path"] = node.block("grpc-opts").text("grpc-service-name");
    } else if (network == "ws" || network == "httpupgrade") {
        const NodeView ws = node.block("ws-opts");
        json["net"] = network;
        json["host"] = ws.block("headers").first_text("host");
        json["path"] = write_path(ws, network == "httpupgrade");
    } else if (network == "xhttp") {
        const NodeView xhttp = node.block("xhttp-opts");
        json["net"] = network;
        json["host"] = xhttp.text("host");
        json["path"] = xhttp.text("path");
    } else if (network == "h2") {
        const NodeView h2 = node.block("h2-opts");
        json["net"] = "h2";
        json["host"] = h2.joined_texts("host");
        json["path"] = h2.text("path");
    }
}

std::string encode_json(const NodeView& node) {
    std::map<std::string, std::string> json{{"v", "2"},
                                            {"ps", node.text("name")},
                                            {"add", node.text("server")},
                                            {"port", node.text("port")},
                                            {"id", node.text("uuid")},
                                            {"aid", node.text("alterid")},
                                            {"scy", node.text("cipher")},
                                            {"net", "tcp"},
                                            {"type", "none"},
                                            {"host", ""},
                                            {"path", ""},
                                            {"tls", ""}};
    write_json_transport(node, json);
    if (node.flag("tls")) {
        json["tls"] = "tls";
        json["sni"] = node.text("servername");
        json["alpn"] = node.joined_texts("alpn");
        json["fp"] = node.text("client-fingerprint");
    }
    return "vmess://" + to_base64(as_bytes(json::write(json)));
}

}  // namespace

Result<> decode_vmess_link(std::string_view link, LinkNodes& nodes) {
    const auto parts = split_once(link, "://");
    std::string_view body = parts ? parts->second : link;
    body = body.substr(0, body.find('#'));  // the name stands in the object, too
    if (auto text = decode_link_base64(body)) {
        const auto json = from_json(*text);
        if (!json || !json->mapping())
            return fail(ErrorKind::InvalidData, "there is no JSON object in it");
        return decode_json(*json->mapping(), nodes);
    }
    const LinkUrl url = TRY(parse_link_url(link));
    YamlMapping node = TRY(read_stream_node(url));
    const std::string& cipher = url.query.first("encryption");
    node.set("alterId", 0);
    node.set("cipher", cipher.empty() ? "auto" : cipher);
    nodes.add(std::move(node));
    return {};
}

std::string encode_vmess_link(const NodeView& node) {
    if (!is_one_of(node.text("alterid"), {"", "0"})) return encode_json(node);
    LinkParameters parameters = write_stream_parameters(node);
    if (std::string cipher = node.text("cipher"); cipher != "auto")
        add_if_given(parameters, "encryption", std::move(cipher));
    return write_node_link(node, "vmess", write_user_info(node.text("uuid")),
                           std::move(parameters));
}

}  // namespace torvale
