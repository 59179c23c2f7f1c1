#include "tunnel/metadata.h"

#include <fmt/core.h>

#include <utility>

namespace torvale {
namespace {

// A name that is really an address: a literal, also one with a zone, which is of no use elsewhere.
std::optional<IpAddress> literal_of(std::string_view host) {
    const size_t zone = host.find('%');
    if (zone == host.npos || zone + 1 == host.size()) return IpAddress::parse(host);
    const std::string_view literal = host.substr(0, zone);
    return literal.contains(':') ? IpAddress::parse(literal) : std::nullopt;
}

const std::shared_ptr<const ProcessInfo>& this_program() {
    static const auto info = std::make_shared<const ProcessInfo>(ProcessInfo{.name = "torvale"});
    return info;
}

}  // namespace

Metadata::Metadata(InboundRequest r)
    : request(std::move(r)),
      started(Clock::wall()),
      trace(std::make_shared<ConnectionTrace>()),
      destination_port(request.destination.port()),
      special_proxy(request.inbound->special_proxy),
      special_rules(request.inbound->special_rules) {
    if (const DomainAddress* domain = request.destination.domain()) {
        destination_ip = literal_of(domain->name);
        if (!destination_ip) host = domain->name;
    } else {
        destination_ip = request.destination.socket()->ip;
    }
    if (is_inner()) {
        process = this_program();
        process_looked_up = true;
    }
}

Address Metadata::destination() const {
    if (host.empty() && destination_ip) return SocketAddress{*destination_ip, destination_port};
    return DomainAddress{host, destination_port};
}

std::optional<SocketAddress> Metadata::client_peer() const {
    if (is_inner()) return {};
    const InboundKind kind = request.inbound->kind;
    const bool is_steered = kind == InboundKind::Redir || kind == InboundKind::TProxy ||
                            kind == InboundKind::Tun;  // by the system
    std::optional<SocketAddress> peer = request.inbound_address;
    if (is_steered) {
        peer.reset();
        if (request.destination.socket()) peer = *request.destination.socket();
    }
    return peer && !peer->ip.is_unspecified() ? peer : std::nullopt;
}

std::string Metadata::source_text() const {
    if (is_inner()) return this_program()->name;
    std::string text = request.source.text();
    if (!process) return text;
    const uint32_t uid = process->uid.value_or(0);
    if (!process->name.empty() && uid)
        text += fmt::format("({}, uid={})", process->name, uid);
    else if (!process->name.empty())
        text += fmt::format("({})", process->name);
    else if (uid)
        text += fmt::format("(uid={})", uid);
    return text;
}

std::string Metadata::destination_text() const {
    std::string text = !host.empty() ? host : destination_ip ? destination_ip->text() : "<nil>";
    if (text.find(':') != text.npos) text = "[" + text + "]";
    return text + ":" + std::to_string(destination_port);
}

FlowKey flow_of(const Metadata& metadata) {
    return {metadata.best_host(), metadata.destination_ip, metadata.destination_port,
            metadata.request.source.ip, metadata.request.inbound->user};
}

}  // namespace torvale
