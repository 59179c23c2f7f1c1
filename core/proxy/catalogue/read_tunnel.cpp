#include "proxy/catalogue/read_tunnel.h"

#include <fmt/format.h>

#include "base/host_port.h"
#include "base/text.h"
#include "options/bind_address.h"
#include "options/section_reader.h"

namespace torvale {
namespace {

[[noreturn]] void refuse_address(std::string_view text) {
    throw OptionError(fmt::format("invalid tunnel target or address {}", text));
}

SocketAddress parse_listen(std::string_view text) {
    auto address = parse_bind_address(text, IpAddress());
    if (!address) refuse_address(text);
    return *address;
}

Address parse_target(std::string_view text) {
    const auto parts = parse_host_port(text);
    if (!parts) refuse_address(text);
    return Address::from_host_port(parts->host, parts->port);
}

void add_network(TunnelConfig& tunnel, std::string_view network) {
    if (network != "tcp" && network != "udp")
        throw OptionError(fmt::format("invalid tunnel network {}", network));
    (network == "tcp" ? tunnel.tcp : tunnel.udp) = true;
}

TunnelConfig read_line(std::string_view line) {
    std::vector<std::string_view> fields;
    for (std::string_view field : Split(line, ','))
        fields.push_back(trim(field));
    if (fields.size() != 3 && fields.size() != 4)
        throw OptionError(fmt::format("invalid tunnel config {}", line));
    TunnelConfig tunnel;
    for (std::string_view network : Split(fields[0], '/'))
        add_network(tunnel, network);
    tunnel.listen = parse_listen(fields[1]);
    tunnel.target = parse_target(fields[2]);
    if (fields.size() == 4) tunnel.proxy = fields[3];
    return tunnel;
}

}  // namespace

TunnelConfig read_tunnel(const YamlValue& entry) {
    if (auto* line = entry.text()) return read_line(*line);
    if (!entry.mapping()) throw OptionError("invalid tunnel config");
    std::vector<OptionNote> notes;
    SectionReader reader(*entry.mapping(), notes, "tunnel");
    TunnelConfig tunnel;
    for (const std::string& network : reader.texts("network"))
        add_network(tunnel, network);
    tunnel.listen = parse_listen(reader.text("address"));
    tunnel.target = parse_target(reader.text("target"));
    tunnel.proxy = reader.text("proxy");
    return tunnel;
}

}  // namespace torvale
