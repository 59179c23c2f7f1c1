#include "proxy/plain/listeners.h"

#include <string>

#include "base/host_port.h"
#include "proxy/plain/datagram_port.h"
#include "proxy/plain/direct_port.h"

namespace torvale {
namespace {

struct SteeredPortOptions : ListenerOptions {
    bool udp = true;
};

struct ForwardingPortOptions : ListenerOptions {
    std::string target;
    bool tcp = false;
    bool udp = false;
};

// Redirecting loses where a datagram was to go, so they come as to a transparent port.
InboundServer steered_port(std::shared_ptr<ConnectionHandler> streams,
                           const ListenerOptions* options) {
    const auto* own = static_cast<const SteeredPortOptions*>(options);
    return {.streams = std::move(streams),
            .datagrams = !own || own->udp ? transparent_datagrams() : nullptr,
            .any_datagram = true};
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_steered_port(SectionReader& reader) {
    SteeredPortOptions options;
    options.udp = reader.optional_flag("udp").value_or(true);
    return std::make_shared<SteeredPortOptions>(std::move(options));
}

Result<InboundServer> build_redirected_port(const ListenerOptions* options, const ServerSupplies&) {
    return steered_port(redirected_port(), options);
}

Result<InboundServer> build_transparent_port(const ListenerOptions* options,
                                             const ServerSupplies&) {
    InboundServer server = steered_port(transparent_port(), options);
    server.any_address = true;
    return server;
}

std::shared_ptr<const ListenerOptions> read_forwarding_port(SectionReader& reader) {
    ForwardingPortOptions options;
    for (auto key : {"network", "target"})
        reader.require(key);
    for (const std::string& network : reader.texts("network")) {
        if (network == "tcp") {
            options.tcp = true;
        } else if (network == "udp") {
            options.udp = true;
        } else {
            reader.note(kListenerOption, "network", "unknown network type " + network,
                        ProfileWarning::Level::Warning);
        }
    }
    options.target = reader.text("target");
    return std::make_shared<ForwardingPortOptions>(std::move(options));
}

Result<InboundServer> build_forwarding_port(const ListenerOptions* options, const ServerSupplies&) {
    const auto& own = static_cast<const ForwardingPortOptions&>(*options);
    const auto target = parse_host_port(own.target);
    if (!target) return fail(ErrorKind::InvalidInput, "invalid target " + own.target);
    return forward_to(Address::from_host_port(target->host, target->port), own.tcp, own.udp);
}

InboundServer forward_to(const Address& target, bool tcp, bool udp) {
    return {.streams = tcp ? forwarded_port(target) : nullptr,
            .datagrams = udp ? forwarded_datagrams(target) : nullptr};
}

}  // namespace torvale
