#include "proxy/vmess/share_link.h"

#include <algorithm>

#include "base/base64.h"
#include "base/character.h"
#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "json/json.h"
#include "links/stream_node.h"
#include "links/transport.h"
#include "options/values.h"
#include "yaml/json.h"

// There are two forms: a URL, and a JSON object in base64, which alone can say that a node logs in
// the old way.
namespace torvale {
namespace {

std::string text_of(const YamlMapping& json, std::string_view name) {
    const YamlValue* value = json.find(name);
    return value && value->text() ? *value->text() : "";
}

YamlValue copy_of(const YamlMapping& json, std::string_view name) {
    const YamlValue* value = json.find(name);
    return value ? *value : YamlValue();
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
    std::string query;
    std::string fragment;

    static WebSocketPath parse(std::string_view text) {
        const auto halves = split_once(text, "#").value_or(std::pair(text, ""));
        const auto parts = split_once(halves.first, "?").value_or(std::pair(halves.first, ""));
        return {std::string(parts.first), std::string(parts.second), std::string(halves.second)};
    }
    std::string text() const {
        return path + (query.empty() ? "" : "?" + query) + (fragment.empty() ? "" : "#" + fragment);
    }
};

// Escapes a text that has what can't stand in a URL.
std::string make_valid(std::string text, std::string_view kept) {
    const bool is_valid = std::ranges::all_of(text, [](char c) {
        return is_letter_or_digit(c) || std::string_view("-_.~!$&'()*+,;=:@[]%/?").contains(c);
    });
    return is_valid ? text : percent_encode(repair_utf8(percent_decode(text)), kept);
}

// The path may end in "?ed=2048", which tells the size of early data and isn't part of it.
void read_path(const std::string& text, YamlMapping& ws) {
    if (!text.empty()) ws.set("path", text);
    if (std::ranges::any_of(text, [](char c) { return uint8_t(c) < ' ' || c == 0x7f; })) return;
    WebSocketPath path = WebSocketPath::parse(text);
    if (!percent_decode_strict(path.path) || !percent_decode_strict(path.fragment)) return;
    LinkQuery query = LinkQuery::parse(path.query);
    if (auto bytes = parse_early_data(query.first("ed"))) {
        set_early_data(ws, *bytes);
        query.remove("ed");
        path.path = make_valid(std::move(path.path), "$&+,/:;=@");
        path.query = write_query(query);
        path.fragment = make_valid(std::move(path.fragment), kKeptInFragment);
        ws.set("path", path.text());
    }
    set_if_given(ws, "early-data-header-name", query.first("eh"));
}

std::string write_path(const NodeView& ws, bool is_upgrade) {
    std::string early_data = ws.text("max-early-data");
    if (early_data == "0") early_data.clear();
    if (is_upgrade) early_data = ws.flag("v2ray-http-upgrade-fast-open") ? "0" : "";
    if (early_data.empty()) return ws.text("path");
    WebSocketPath path = WebSocketPath::parse(ws.text("path"));
    auto query = LinkQuery::parse_strict(path.query);
    if (!query) return ws.text("path");
    query->pairs.emplace_back("ed", std::move(early_data));
    path.query = write_query(*query);
    return path.text();
}

std::optional<std::string> read_network(const YamlMapping& json) {
    const YamlValue* written = json.find("net");
    if (!written || !written->text()) return {};
    if (text_of(json, "type") == "http") return "http";
    std::string network = to_lower_utf8(*written->text());
    return network == "http" ? "h2" : network;
}

void read_transport(const YamlMapping& json, const std::string& network, YamlMapping& node) {
    const std::string host = text_of(json, "host"), path = text_of(json, "path");
    if (network == "h2") node.set("h2-opts", make_h2_options(path, host));
    if (network == "http") node.set("http-opts", make_http_options(path, host, ""));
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
    if (!name || !name->text()) return fail(ErrorKind::InvalidData, "the node has no name");
    const std::string cipher = text_of(json, "scy");
    const YamlValue old_login = copy_of(json, "aid");  // many write "" for 0
    const YamlValue* tls = json.find("tls");
    const bool says_tls = tls && tls->text();
    YamlMapping node{{"name", nodes.claim_name(*name->text())},
                     {"type", "vmess"},
                     {"server", copy_of(json, "add")},
                     {"port", copy_of(json, "port")},
                     {"uuid", copy_of(json, "id")},
                     {"alterId", is_set(old_login) ? old_login : 0},
                     {"udp", true},
                     {"xudp", true},
                     {"tls", says_tls && to_lower_utf8(*tls->text()).ends_with("tls")},
                     {"skip-cert-verify", false},
                     {"cipher", cipher.empty() ? "auto" : cipher}};
    set_if_given(node, "servername", text_of(json, "sni"));
    const auto network = read_network(json);
    if (network) node.set("network", *network);
    if (says_tls) set_list_if_given(node, "alpn", text_of(json, "alpn"));
    if (network) read_transport(json, *network, node);
    nodes.add(std::move(node));
    return {};
}

void write_json_transport(const NodeView& node, std::map<std::string, std::string>& json) {
    const std::string network = link_network(node);
    if (network == "http") {
        const NodeView http = node.block("http-opts");
        json["type"] = "http";
        json["host"] = http.block("headers").first_text("host");
        json["path"] = http.first_text("path");
    } else if (network == "grpc") {
        json["net"] = "grpc";
        json["path"] = node.block("grpc-opts").text("grpc-service-name");
    } else if (network == "ws" || network == "httpupgrade") {
        const NodeView ws = node.block("ws-opts");
        json["net"] = network;
        json["host"] = ws.block("headers").first_text("host");
        json["path"] = write_path(ws, network == "httpupgrade");
    } else if (network == "h2") {
        const NodeView h2 = node.block("h2-opts");
        json["net"] = "h2";
        json["host"] = h2.first_text("host");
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
    if (auto text = decode_link_base64(parts ? parts->second : link)) {
        const auto json = from_json(*text);
        if (!json || !json->mapping())
            return fail(ErrorKind::InvalidData, "there is no JSON object in it");
        return decode_json(*json->mapping(), nodes);
    }
    const LinkUrl url = TRY(parse_link_url(link));
    YamlMapping node = TRY(read_stream_node(url, nodes));
    const std::string& cipher = url.query.first("encryption");
    node.set("alterId", 0);
    node.set("cipher", cipher.empty() ? "auto" : cipher);
    nodes.add(std::move(node));
    return {};
}

std::string encode_vmess_link(const NodeView& node) {
    if (hides_behind_site(node)) return "";
    if (!is_one_of(node.text("alterid"), {"", "0"})) return encode_json(node);
    LinkParameters parameters = write_stream_parameters(node);
    if (std::string cipher = node.text("cipher"); cipher != "auto")
        add_if_given(parameters, "encryption", std::move(cipher));
    return write_node_link(node, "vmess", write_user_info(node.text("uuid")),
                           std::move(parameters));
}

}  // namespace torvale
