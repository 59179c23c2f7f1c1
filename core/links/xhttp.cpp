#include "links/xhttp.h"

#include <algorithm>
#include <limits>
#include <span>

#include "base/text.h"
#include "links/link_nodes.h"
#include "options/values.h"
#include "yaml/json.h"

namespace torvale {
namespace {

// What a link may give for an option; anything else is left out.
enum class Form : uint8_t { Text, TextOrNumber, Number, Flag, OnlyYes };

// One option by its two names.
struct Option {
    std::string_view link;
    std::string_view node;
    Form form = Form::Text;
};

constexpr Option kFlags[] = {
    {"noGRPCHeader", "no-grpc-header", Form::OnlyYes},
    {"xPaddingObfsMode", "x-padding-obfs-mode", Form::Flag},
};
constexpr Option kOldOptions[] = {
    // names that other programs no longer write
    {"sessionPlacement", "session-placement"},
    {"sessionKey", "session-key"},
};
constexpr Option kOptions[] = {
    {"xPaddingBytes", "x-padding-bytes"},
    {"xPaddingKey", "x-padding-key"},
    {"xPaddingHeader", "x-padding-header"},
    {"xPaddingPlacement", "x-padding-placement"},
    {"xPaddingMethod", "x-padding-method"},
    {"uplinkHTTPMethod", "uplink-http-method"},
    {"sessionIDPlacement", "session-placement"},
    {"sessionIDKey", "session-key"},
    {"sessionIDTable", "session-table"},
    {"seqPlacement", "seq-placement"},
    {"seqKey", "seq-key"},
    {"uplinkDataPlacement", "uplink-data-placement"},
    {"uplinkDataKey", "uplink-data-key"},
    {"sessionIDLength", "session-length", Form::TextOrNumber},
    {"uplinkChunkSize", "uplink-chunk-size", Form::Number},
    {"scMaxEachPostBytes", "sc-max-each-post-bytes", Form::Number},
    {"scMinPostsIntervalMs", "sc-min-posts-interval-ms", Form::Number},
};
constexpr Option kReuseOptions[] = {
    {"maxConnections", "max-connections", Form::TextOrNumber},
    {"maxConcurrency", "max-concurrency", Form::TextOrNumber},
    {"cMaxReuseTimes", "c-max-reuse-times", Form::TextOrNumber},
    {"hMaxRequestTimes", "h-max-request-times", Form::TextOrNumber},
    {"hMaxReusableSecs", "h-max-reusable-secs", Form::TextOrNumber},
    {"hKeepAlivePeriod", "h-keep-alive-period", Form::Number},
};
constexpr Option kTlsOptions[] = {
    {"serverName", "servername"},
    {"fingerprint", "client-fingerprint"},
};
constexpr Option kTrustOptions[] = {{"allowInsecure", "skip-cert-verify", Form::OnlyYes}};
constexpr Option kRealityOptions[] = {
    {"publicKey", "public-key"},
    {"shortId", "short-id"},
};
constexpr Option kTargetOptions[] = {{"path", "path"}, {"host", "host"}};
constexpr Option kServerOptions[] = {{"address", "server"}, {"port", "port", Form::Number}};

int64_t to_int64(Int128 number) {
    using Limits = std::numeric_limits<int64_t>;
    return static_cast<int64_t>(std::clamp<Int128>(number, Limits::min(), Limits::max()));
}

// Null: it can't be taken over.
YamlValue convert(const YamlValue& value, Form form) {
    const bool* flag = std::get_if<bool>(&value.content());
    if (form == Form::Flag || form == Form::OnlyYes)
        return flag && (*flag || form == Form::Flag) ? value : YamlValue();
    if (const std::string* text = value.text())
        return form == Form::Number || text->empty() ? YamlValue() : value;
    const auto number = form == Form::Text ? std::nullopt : to_integer(value);
    if (!number) return {};
    if (form == Form::Number) return to_int64(*number);
    return std::to_string(to_int64(*number));
}

const YamlMapping& block_of(const YamlMapping& mapping, std::string_view name) {
    static const YamlMapping kNone;
    const YamlValue* value = mapping.find(name);
    return value && value->mapping() ? *value->mapping() : kNone;
}

void set_if_filled(YamlMapping& mapping, std::string_view key, YamlMapping block) {
    if (!block.empty()) mapping.set(std::string(key), std::move(block));
}

void read_options(const YamlMapping& link, std::span<const Option> options, YamlMapping& node) {
    for (const Option& option : options)
        if (const YamlValue* value = link.find(option.link))
            if (YamlValue own = convert(*value, option.form); !own.is_null())
                node.set(std::string(option.node), std::move(own));
}

void write_options(const NodeView& node, std::span<const Option> options, YamlMapping& link) {
    for (const Option& option : options) {
        const std::string text = node.text(option.node);
        const auto number = option.form == Form::Number ? to_integer(text) : std::nullopt;
        if (option.form == Form::Flag || option.form == Form::OnlyYes) {
            if (node.flag(option.node)) link.set(std::string(option.link), true);
        } else if (number) {
            link.set(std::string(option.link), to_int64(*number));
        } else {
            set_if_given(link, option.link, text);
        }
    }
}

void read_reuse(const YamlMapping& link, YamlMapping& node) {
    YamlMapping reuse;
    read_options(block_of(link, "xmux"), kReuseOptions, reuse);
    set_if_filled(node, "reuse-settings", std::move(reuse));
}

void write_reuse(const NodeView& node, YamlMapping& link) {
    YamlMapping reuse;
    write_options(node.block("reuse-settings"), kReuseOptions, reuse);
    set_if_filled(link, "xmux", std::move(reuse));
}

void read_download_tls(const YamlMapping& link, YamlMapping& node) {
    const YamlValue* written = link.find("security");
    const std::string security = written && written->text() ? to_lower(*written->text()) : "";
    if (security != "tls" && security != "reality") return;
    node.set("tls", true);
    const YamlMapping& tls = block_of(link, "tlsSettings");
    read_options(tls, kTlsOptions, node);
    YamlSequence alpn;
    if (const YamlValue* items = tls.find("alpn"); items && items->sequence())
        std::ranges::copy_if(*items->sequence(), std::back_inserter(alpn), &YamlValue::text);
    if (!alpn.empty()) node.set("alpn", std::move(alpn));
    read_options(tls, kTrustOptions, node);
    if (security == "tls") return;
    YamlMapping reality;
    read_options(block_of(link, "realitySettings"), kRealityOptions, reality);
    set_if_filled(node, "reality-opts", std::move(reality));
}

void write_download_tls(const NodeView& node, YamlMapping& link) {
    if (!node.flag("tls")) return;
    YamlMapping tls;
    write_options(node, kTlsOptions, tls);
    write_options(node, kTrustOptions, tls);
    YamlSequence alpn;
    for (std::string& protocol : node.texts("alpn"))
        alpn.emplace_back(std::move(protocol));
    if (!alpn.empty()) tls.set("alpn", std::move(alpn));
    YamlMapping reality;
    write_options(node.block("reality-opts"), kRealityOptions, reality);
    link.set("security", reality.empty() ? "tls" : "reality");
    set_if_filled(link, "tlsSettings", std::move(tls));
    set_if_filled(link, "realitySettings", std::move(reality));
}

YamlMapping read_download(const YamlMapping& link) {
    YamlMapping node;
    read_options(link, kServerOptions, node);
    read_download_tls(link, node);
    const YamlMapping& target = block_of(link, "xhttpSettings");
    read_options(target, kTargetOptions, node);
    set_if_filled(node, "headers", block_of(target, "headers"));
    read_reuse(block_of(target, "extra"), node);
    return node;
}

YamlMapping write_download(const NodeView& node) {
    YamlMapping link, target, extra;
    write_options(node, kServerOptions, link);
    write_download_tls(node, link);
    write_options(node, kTargetOptions, target);
    set_if_filled(target, "headers", node.block("headers").mapping());
    write_reuse(node, extra);
    set_if_filled(target, "extra", std::move(extra));
    set_if_filled(link, "xhttpSettings", std::move(target));
    return link;
}

}  // namespace

YamlMapping read_link_xhttp(const LinkQuery& query) {
    YamlMapping node;
    for (auto key : {"path", "host", "mode"})
        set_if_given(node, key, query.first(key));
    const auto json = from_json(query.first("extra"));
    if (!json || !json->mapping()) return node;
    const YamlMapping& extra = *json->mapping();
    set_if_filled(node, "headers", block_of(extra, "headers"));
    read_options(extra, kFlags, node);
    read_options(extra, kOldOptions, node);
    read_options(extra, kOptions, node);
    read_reuse(extra, node);
    set_if_filled(node, "download-settings", read_download(block_of(extra, "downloadSettings")));
    return node;
}

void write_link_xhttp(const NodeView& node, LinkParameters& parameters) {
    for (auto key : {"path", "host", "mode"})
        add_if_given(parameters, key, node.text(key));
    YamlMapping extra;
    set_if_filled(extra, "headers", node.block("headers").mapping());
    write_options(node, kFlags, extra);
    write_options(node, kOptions, extra);
    write_reuse(node, extra);
    set_if_filled(extra, "downloadSettings", write_download(node.block("download-settings")));
    if (!extra.empty()) parameters["extra"] = to_json(extra);
}

}  // namespace torvale
