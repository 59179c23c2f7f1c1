#include "proxy/hysteria2/node.h"

namespace torvale {
namespace {

std::optional<HysteriaRealm> read_realm(SectionReader& reader) {
    auto block = reader.section("realm-opts");
    if (!block) return {};
    const bool enabled = block->flag("enable");
    HysteriaRealm realm;
    realm.server_url = block->text("server-url");
    realm.token = block->text("token");
    realm.id = block->text("realm-id");
    realm.stun_servers = block->limited_texts("stun-servers", kServersAsked);
    realm.tls = read_realm_tls(*block);
    if (!enabled) return {};
    if (realm.server_url.empty()) throw OptionError("realm-opts: server-url is required");
    return realm;
}

}  // namespace

std::shared_ptr<const NodeOptions> read_hysteria2_options(SectionReader& reader) {
    Hysteria2Options options;
    options.realm = read_realm(reader);
    if (options.realm) {  // which tells where the server is
        options.server = {reader.text("server"), reader.number<uint16_t>("port")};
        options.ports = reader.text("ports");
    } else {
        options.server = read_server(reader);
        options.ports = read_ports(reader, options.server, "ports", "hysteria2");
    }
    reader.not_applied("reality-opts", "this type does not use REALITY");
    options.tls = read_node_tls(reader, "sni");
    options.hop_interval = reader.text("hop-interval");
    options.rates.up = parse_bandwidth(reader.text("up"));
    options.rates.down = parse_bandwidth(reader.text("down"));
    options.password = reader.text("password");
    options.obfuscation = reader.text("obfs");
    options.obfuscation_password = reader.text("obfs-password");
    options.min_packet_size = reader.lenient_number<uint32_t>("obfs-min-packet-size");
    options.max_packet_size = reader.lenient_number<uint32_t>("obfs-max-packet-size");
    options.congestion_window = reader.lenient_number<uint32_t>("cwnd", kFirstPackets);
    options.bbr_profile = reader.text("bbr-profile");
    options.udp_mtu = reader.lenient_number<uint32_t>("udp-mtu");
    options.handshake_timeout =
        std::chrono::seconds(reader.lenient_number<uint32_t>("handshake-timeout"));
    options.windows = read_hysteria_windows(reader);
    return std::make_shared<Hysteria2Options>(std::move(options));
}

}  // namespace torvale
