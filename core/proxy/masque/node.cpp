#include "proxy/masque/node.h"

#include "options/duration.h"
#include "options/vpn_node.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_masque_options(SectionReader& reader) {
    MasqueOptions options;
    const auto timeout = reader.number<int64_t>("handshake-timeout");
    if (timeout < 0) throw OptionError("masque handshake timeout must be non-negative");
    options.handshake_timeout = to_duration<std::chrono::seconds>(timeout);
    options.server = read_endpoint(reader);
    options.private_key = reader.required_text("private-key");
    options.public_key = reader.required_text("public-key");
    options.ip = reader.text("ip");
    options.ipv6 = reader.text("ipv6");
    options.uri = reader.text("uri");
    options.server_name = reader.text("sni");
    options.mtu = reader.number<uint32_t>("mtu");
    options.skip_cert_verify = reader.flag("skip-cert-verify");
    options.network = reader.text("network");
    options.congestion_controller = reader.text("congestion-controller");
    options.congestion_window = reader.number<uint32_t>("cwnd", kFirstPackets);
    options.bbr_profile = reader.text("bbr-profile");
    options.remote_dns = reader.flag("remote-dns-resolve");
    options.dns = reader.limited_texts("dns", kServersAsked);
    (void)reader.text("name-cert-verify");  // checked, but without effect
    options.stack_congestion_controller = read_stack_congestion(reader);
    return std::make_shared<MasqueOptions>(std::move(options));
}

}  // namespace torvale
