#include "proxy/vmess/node.h"

namespace torvale {
namespace {

VmessOptions::Datagrams read_datagrams(SectionReader& reader) {
    using enum VmessOptions::Datagrams;
    const bool packet_address = reader.flag("packet-addr");
    const bool xudp = reader.flag("xudp");
    const std::string encoding = reader.text("packet-encoding");
    if (xudp || encoding == "xudp") return Xudp;
    if (packet_address || encoding == "packet" || encoding == "packetaddr") return PacketAddress;
    return Plain;
}

}  // namespace

std::shared_ptr<const NodeOptions> read_vmess_options(SectionReader& reader) {
    VmessOptions options;
    options.server = read_endpoint(reader);
    options.user = Uuid::from_user_text(reader.required_text("uuid"));
    options.cipher = reader.required_text("cipher");
    options.tls = read_camouflaged_tls(reader, "servername");
    options.tls.enabled = reader.flag("tls");
    for (auto unused : {"mekya-opts", "mkcp-opts"})
        (void)reader.find(unused);
    options.transport = read_transport(reader, options.server, options.tls);
    options.datagrams = read_datagrams(reader);
    options.alter_id = reader.lenient_number<uint32_t>("alterid");
    options.global_padding = reader.flag("global-padding");
    options.authenticated_length = reader.flag("authenticated-length");
    return std::make_shared<VmessOptions>(std::move(options));
}

}  // namespace torvale
