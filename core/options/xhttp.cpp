#include "options/xhttp.h"

#include <fmt/format.h>

namespace torvale {
namespace {

constexpr Limit kSessionName{.most = 256};

std::optional<XhttpReuse> read_reuse(SectionReader& reader) {
    auto block = reader.section("reuse-settings");
    if (!block) return {};
    XhttpReuse reuse;
    reuse.max_concurrency = block->text("max-concurrency");
    reuse.max_connections = block->text("max-connections");
    reuse.max_uses = block->text("c-max-reuse-times");
    reuse.max_requests = block->text("h-max-request-times");
    reuse.max_seconds = block->text("h-max-reusable-secs");
    reuse.keep_alive_period = block->lenient_number<uint32_t>("h-keep-alive-period");
    return reuse;
}

template <class T>
void replace(T& setting, std::optional<T> given) {
    if (given) setting = std::move(*given);
}

// `download` begins as the way of the requests.
void read_download(SectionReader& reader, XhttpDownload& download) {
    for (auto key : {"restls-opts", "tlsmirror-opts"})
        if (reader.has(key))
            throw OptionRefusal(
                fmt::format("option 'download-settings.{}' is not supported by this core", key));

    auto& [server, tls, target] = download;
    if (reader.has("headers")) target.headers = reader.text_map("headers");
    if (reader.has("alpn")) tls.alpn = reader.texts("alpn");
    replace(target.path, reader.optional_text("path"));
    replace(target.host, reader.optional_text("host"));
    if (auto reuse = read_reuse(reader)) target.reuse = std::move(reuse);
    replace(server.server, reader.optional_text("server"));
    replace(server.port, reader.optional_number<uint16_t>("port"));
    replace(tls.enabled, reader.optional_flag("tls"));
    if (reader.has("reality-opts")) tls.reality = read_reality(reader);
    if (reader.has("jls-opts")) tls.jls = read_jls(reader);
    replace(tls.skip_cert_verify, reader.optional_flag("skip-cert-verify"));
    replace(tls.name_cert_verify, reader.optional_text("name-cert-verify"));
    replace(tls.certificate_pin, reader.optional_text("fingerprint"));
    replace(tls.client_certificate, reader.optional_text("certificate"));
    replace(tls.client_key, reader.optional_text("private-key"));
    replace(tls.server_name, reader.optional_text("servername"));
    if (reader.has("client-fingerprint"))
        tls.hello = read_hello(reader, "download-settings.client-fingerprint");
    if (reader.has("ech-opts")) tls.ech = read_ech(reader);
    if (auto shadow_tls = read_shadow_tls(reader)) tls.shadow_tls = std::move(shadow_tls);
}

}  // namespace

XhttpSettings read_xhttp(SectionReader& node, const Endpoint& server, const NodeTls& tls) {
    XhttpSettings xhttp;
    auto reader = node.section("xhttp-opts");
    if (!reader) return xhttp;
    xhttp.target.path = reader->text("path");
    xhttp.target.host = reader->text("host");
    xhttp.mode = reader->text("mode");
    xhttp.target.headers = reader->text_map("headers");
    xhttp.no_grpc_header = reader->flag("no-grpc-header");
    xhttp.padding_bytes = reader->limited_range("x-padding-bytes", kPaddingBytes);
    xhttp.form = read_xhttp_form(*reader);
    xhttp.session_table = reader->text("session-table");
    xhttp.session_length = reader->limited_range("session-length", kSessionName);
    xhttp.uplink_chunk_size = reader->text("uplink-chunk-size");
    xhttp.max_post_bytes = reader->limited_range("sc-max-each-post-bytes", kPostBytes);
    xhttp.min_post_interval = reader->text("sc-min-posts-interval-ms");
    xhttp.target.reuse = read_reuse(*reader);
    if (auto block = reader->section("download-settings")) {
        XhttpDownload download{server, tls, xhttp.target};
        read_download(*block, download);
        xhttp.download = std::make_shared<const XhttpDownload>(std::move(download));
    }
    return xhttp;
}

}  // namespace torvale
