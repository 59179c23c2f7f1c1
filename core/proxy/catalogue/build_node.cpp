#include "proxy/catalogue/build_node.h"

#include "outbound/direct.h"
#include "outbound/refusing.h"

namespace torvale {

NodeDialSettings dial_settings_of(const NodeConfig& node) {
    NodeDialSettings settings{.dialer_proxy = node.dialer_proxy,
                              .interface_name = node.interface_name,
                              .fast_open = node.tfo,
                              .multipath = node.mptcp,
                              .ip_version = node.ip_version};
    if (node.routing_mark) settings.routing_mark = node.routing_mark;
    return settings;
}

Result<std::shared_ptr<Outbound>> build_node(const NodeConfig& node) {
    switch (node.kind) {
        case OutboundKind::Direct:
            return std::make_shared<DirectOutbound>(node.kind, node.name, dial_settings_of(node));
        case OutboundKind::Reject:
            return std::make_shared<RefusingOutbound>(node.name, node.kind);
        case OutboundKind::Rematch:
            return std::make_shared<RefusingOutbound>(
                node.name, node.kind, static_cast<const RematchOptions&>(*node.options).target);
        default:
            return fail(ErrorKind::Unsupported,
                        "nodes of the type " + node.type + " can't be used yet");
    }
}

}  // namespace torvale
