#include "proxy/hysteria/node.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_hysteria_options(SectionReader& reader) {
    HysteriaOptions options;
    options.server = read_server(reader);
    options.ports = reader.text("ports");
    if (options.server.port == 0 && options.ports.empty())
        throw OptionRefusal("hysteria: either 'port' or 'ports' must be set");
    reader.not_applied("reality-opts", "this type does not use REALITY");
    options.tls = read_node_tls(reader, "sni");
    options.tls.enabled = true;
    options.protocol = reader.text("protocol");
    if (auto protocol = reader.text("obfs-protocol"); !protocol.empty())
        options.protocol = std::move(protocol);
    options.up = reader.required_text("up");
    options.up_speed = reader.lenient_number<uint32_t>("up-speed");
    options.down = reader.required_text("down");
    options.down_speed = reader.lenient_number<uint32_t>("down-speed");
    options.auth = reader.text("auth");
    options.auth_text = reader.text("auth-str");
    options.obfuscation = reader.text("obfs");
    options.stream_window = reader.lenient_number<uint32_t>("recv-window-conn", kReceiveWindow);
    options.connection_window = reader.lenient_number<uint32_t>("recv-window", kReceiveWindow);
    options.mtu_discovery = !reader.flag("disable-mtu-discovery");
    options.fast_open = reader.flag("fast-open");
    options.hop_interval = std::chrono::seconds(reader.lenient_number<uint32_t>("hop-interval"));
    return std::make_shared<HysteriaOptions>(std::move(options));
}

}  // namespace torvale
