#include "proxy/naive/node.h"

#include <fmt/format.h>

#include <algorithm>

namespace torvale {
namespace {

constexpr Limit kConcurrency{.most = 64};  // each of these connections stays

NodeTls read_tls(SectionReader& reader) {
    reader.not_applied("alpn", "NaiveProxy negotiates h2 or h3 itself");
    reader.not_applied("client-fingerprint", "NaiveProxy always sends Chrome's hello");
    for (auto key : {"reality-opts", "certificate", "private-key"})
        if (reader.has(key))
            throw OptionRefusal(fmt::format("option '{}' is not supported on naive", key));
    NodeTls tls = read_tls_keys(reader, "sni");
    tls.enabled = true;
    tls.alpn.reset();
    tls.hello.clear();
    return tls;
}

std::string read_congestion_control(SectionReader& reader) {
    std::string name = reader.text("quic-congestion-control");
    if (name == "bbr2")
        throw OptionRefusal("quic-congestion-control 'bbr2' is not supported by this core");
    for (auto known : {"", "bbr", "cubic", "reno"})
        if (name == known) return name;
    throw OptionError("'quic-congestion-control': unknown quic congestion control");
}

}  // namespace

std::shared_ptr<const NodeOptions> read_naive_options(SectionReader& reader) {
    NaiveOptions options;
    options.server = read_endpoint(reader);
    options.tls = read_tls(reader);
    options.quic_congestion_control = read_congestion_control(reader);
    if (reader.number<uint32_t>("udp-over-tcp-version") > 255)
        throw OptionError("'udp-over-tcp-version': unknown udp over tcp protocol version");
    options.username = reader.text("username");
    options.password = reader.text("password");
    options.headers = reader.text_map("headers");
    options.quic = reader.flag("quic");
    options.concurrency =
        std::max<uint64_t>(reader.clamped_number("insecure-concurrency", kConcurrency), 1);
    options.udp_over_tcp = read_udp_over_stream(reader, "udp-over-tcp");
    options.stream_window = reader.number<uint64_t>("stream-receive-window", kReceiveWindow);
    options.connection_window =
        reader.number<uint64_t>("quic-session-receive-window", kReceiveWindow);
    return std::make_shared<NaiveOptions>(std::move(options));
}

}  // namespace torvale
