#include "proxy/shadowquic/node.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_shadowquic_options(SectionReader& reader) {
    ShadowQuicOptions options;
    options.server = read_endpoint(reader);
    reader.not_applied_unless_false("zero-rtt", "this core does not resume JLS sessions");
    options.username = reader.text("username");
    options.password = reader.text("password");
    options.server_name = reader.text("sni");
    options.alpn = reader.texts("alpn");
    options.quic_versions = reader.texts("quic-versions");
    options.udp_over_stream = reader.flag("udp-over-stream");
    options.keep_alive_interval = std::chrono::milliseconds(
        reader.lenient_number<uint32_t>("keep-alive-interval", kKeepAlive));
    options.congestion_controller = reader.text("congestion-controller");
    options.rates.up = parse_bandwidth(reader.text("up"));
    options.rates.down = parse_bandwidth(reader.text("down"));
    options.congestion_window = reader.lenient_number<uint32_t>("cwnd", kFirstPackets);
    options.bbr_profile = reader.text("bbr-profile");
    options.stream_window = reader.lenient_number<uint32_t>("recv-window-conn", kReceiveWindow);
    options.connection_window = reader.lenient_number<uint32_t>("recv-window", kReceiveWindow);
    options.mtu_discovery = !reader.flag("disable-mtu-discovery");
    options.max_datagram_frame =
        reader.lenient_number<uint32_t>("max-datagram-frame-size", kDatagramFrame);
    options.max_open_streams = reader.lenient_number<uint32_t>("max-open-streams", kOpenStreams);
    return std::make_shared<ShadowQuicOptions>(std::move(options));
}

}  // namespace torvale
