#include "proxy/naive/share_link.h"

#include "base/number.h"
#include "base/text.h"
#include "links/stream_node.h"
#include "options/values.h"

namespace torvale {
namespace {

// "a: 1\r\nb: 2"
YamlMapping read_headers(std::string_view text) {
    YamlMapping headers;
    while (!text.empty()) {
        const auto parts = split_once(text, "\r\n");
        if (const auto header = split_once(parts ? parts->first : text, ":"))
            if (const auto name = trim(header->first); !name.empty())
                headers.set(std::string(name), trim(header->second));
        text = parts ? parts->second : "";
    }
    return headers;
}

std::string write_headers(const YamlMapping& headers) {
    std::string text;
    for (const auto& [name, value] : headers) {
        const auto values = to_texts(value);
        text += (text.empty() ? "" : "\r\n") + name + ": " + (values.empty() ? "" : values.front());
    }
    return text;
}

}  // namespace

Result<> decode_naive_link(std::string_view link, LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_link_url(link));
    if (url.host.empty()) return fail(ErrorKind::InvalidData, "the link has no host");
    TRY(refuse_link_reality(url.query));
    const std::string port = url.port.empty() ? "443" : url.port;
    YamlMapping node{{"name", nodes.claim_name(url.node_name(port))},
                     {"type", "naive"},
                     {"server", url.host},
                     {"port", port},
                     {"username", url.username.value_or("")},
                     {"password", url.password.value_or("")},
                     {"quic", url.scheme == "naive+quic"}};
    if (YamlMapping headers = read_headers(url.query.first("extra-headers")); !headers.empty())
        node.set("headers", std::move(headers));
    set_if_given(node, "sni", url.query.first("sni"));
    if (auto number = parse_written_number<uint32_t>(url.query.first("insecure-concurrency")))
        node.set("insecure-concurrency", *number);
    nodes.add(std::move(node));
    return {};
}

std::string encode_naive_link(const NodeView& node) {
    LinkParameters parameters;
    add_if_given(parameters, "extra-headers", write_headers(node.block("headers").mapping()));
    add_if_given(parameters, "sni", node.text("sni"));
    const std::string concurrency = node.text("insecure-concurrency");
    if (parse_written_number<uint32_t>(concurrency).value_or(0) > 1)
        parameters["insecure-concurrency"] = concurrency;
    std::optional<std::string> login;
    if (const std::string username = node.text("username"); !username.empty())
        login = write_user_info(username, node.text("password"));
    return write_node_link(node, node.flag("quic") ? "naive+quic" : "naive+https", std::move(login),
                           std::move(parameters));
}

}  // namespace torvale
