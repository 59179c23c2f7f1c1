#include "links/stream_node.h"

#include "base/utf8.h"
#include "links/transport.h"

namespace torvale {
namespace {

bool is_reality(const LinkQuery& query) {
    return to_lower_utf8(query.first("security")) == "reality";
}

Result<> read_security(const LinkQuery& query, YamlMapping& node) {
    const std::string security = to_lower_utf8(query.first("security"));
    if (security.ends_with("tls") || security == "reality") {
        const std::string& hello = query.first("fp");
        node.set("tls", true);
        node.set("client-fingerprint", hello.empty() ? "chrome" : hello);
        set_list_if_given(node, "alpn", query.first("alpn"));
        set_if_given(node, "fingerprint", query.first("pcs"));
    }
    set_if_given(node, "servername", query.first("sni"));
    return read_link_reality(query, node);
}

void write_security(const NodeView& node, LinkParameters& parameters) {
    if (node.flag("tls")) {
        parameters["security"] = "tls";
        write_link_reality(node, parameters);
        add_if_given(parameters, "fp", node.text("client-fingerprint"));
        add_if_given(parameters, "alpn", node.joined_texts("alpn"));
        add_if_given(parameters, "pcs", node.text("fingerprint"));
    }
    add_if_given(parameters, "sni", node.text("servername"));
}

}  // namespace

Result<> read_link_reality(const LinkQuery& query, YamlMapping& node) {
    const std::string& key = query.first("pbk");
    if (key.empty() && is_reality(query))
        return fail(ErrorKind::InvalidData, "the key of the REALITY server is missing");
    if (key.empty()) return {};
    YamlMapping reality{{"public-key", key}, {"short-id", query.first("sid")}};
    if (const auto flag = parse_link_flag(query.first("support-x25519mlkem768")))
        reality.set("support-x25519mlkem768", *flag);
    node.set("reality-opts", std::move(reality));
    return {};
}

void write_link_reality(const NodeView& node, LinkParameters& parameters) {
    const NodeView reality = node.block("reality-opts");
    const std::string key = reality.text("public-key");
    if (key.empty()) return;
    parameters["security"] = "reality";
    parameters["pbk"] = key;
    add_if_given(parameters, "sid", reality.text("short-id"));
    add_if_given(parameters, "support-x25519mlkem768", reality.text("support-x25519mlkem768"));
}

Result<> refuse_link_reality(const LinkQuery& query) {
    if (!is_reality(query)) return {};
    return fail(ErrorKind::Unsupported, "nodes of this kind don't speak REALITY");
}

Result<YamlMapping> read_stream_node(const LinkUrl& url, LinkNodes& nodes) {
    const std::string name = nodes.claim_name(url.fragment);
    TRY(url.require_address());
    YamlMapping node{{"name", name},
                     {"type", url.scheme},
                     {"server", url.host},
                     {"port", url.port},
                     {"uuid", url.username.value_or("")},
                     {"udp", true}};
    TRY(read_security(url.query, node));
    const std::string& datagrams = url.query.first("packetEncoding");
    if (datagrams != "none") node.set(datagrams == "packet" ? "packet-addr" : "xudp", true);
    TRY(read_link_transport(url.query, node));
    return node;
}

LinkParameters write_stream_parameters(const NodeView& node) {
    LinkParameters parameters;
    write_security(node, parameters);
    if (node.flag("packet-addr")) {
        parameters["packetEncoding"] = "packet";
    } else if (!node.flag("xudp")) {
        parameters["packetEncoding"] = "none";
    }
    write_link_transport(node, parameters);
    return parameters;
}

}  // namespace torvale
