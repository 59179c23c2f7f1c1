#include "proxy/gost_relay/node.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_gost_relay_options(SectionReader& reader) {
    GostRelayOptions options;
    options.server = read_endpoint(reader);
    if (options.server.server.empty() || options.server.port == 0)
        throw OptionError("gost-relay requires a valid server and port");
    options.tls.enabled = reader.flag("tls");
    options.tls.server_name = reader.text("sni");
    read_certificate_keys(reader, options.tls);
    options.tls.hello = current_hello(reader.text("client-fingerprint"));
    options.forward = reader.flag("forward");
    options.mux = reader.flag("mux");
    options.username = reader.text("username");
    options.password = reader.text("password");
    return std::make_shared<GostRelayOptions>(std::move(options));
}

}  // namespace torvale
