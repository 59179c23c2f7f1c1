#include "proxy/mieru/node.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_mieru_options(SectionReader& reader) {
    MieruOptions options;
    options.server = read_server(reader);
    options.port_range = read_ports(reader, options.server, "port-range", "mieru");
    options.transport = reader.required_text("transport");
    options.username = reader.required_text("username");
    options.password = reader.required_text("password");
    options.multiplexing = reader.text("multiplexing");
    options.handshake_mode = reader.text("handshake-mode");
    options.traffic_pattern = reader.text("traffic-pattern");
    return std::make_shared<MieruOptions>(std::move(options));
}

}  // namespace torvale
