#include "proxy/vless/node.h"

#include "options/unencrypted.h"

namespace torvale {
namespace {

VlessOptions::Datagrams read_datagrams(SectionReader& reader) {
    using enum VlessOptions::Datagrams;
    const bool packet_address = reader.flag("packet-addr");
    const bool xudp = reader.flag("xudp");
    const std::string encoding = reader.text("packet-encoding");
    if (encoding == "packet" || encoding == "packetaddr") return PacketAddress;
    return packet_address && !xudp ? PacketAddress : Xudp;
}

}  // namespace

std::shared_ptr<const NodeOptions> read_vless_options(SectionReader& reader) {
    VlessOptions options;
    options.server = read_endpoint(reader);
    options.user = Uuid::from_user_text(reader.required_text("uuid"));
    options.tls = read_camouflaged_tls(reader, "servername");
    options.tls.enabled = reader.flag("tls");
    options.transport = read_transport(reader, options.server, options.tls);
    options.datagrams = read_datagrams(reader);
    options.flow = reader.text("flow");
    options.encryption = reader.text("encryption");
    if (options.tls.shadow_tls && (options.encryption.empty() || options.encryption == "none"))
        remark_on_shadow_tls(reader);
    return std::make_shared<VlessOptions>(std::move(options));
}

}  // namespace torvale
