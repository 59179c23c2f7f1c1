#include "proxy/catalogue/build_node.h"

#include "outbound/direct.h"
#include "outbound/dns.h"
#include "outbound/node_stack.h"
#include "outbound/refusing.h"
#include "proxy/http/client.h"
#include "proxy/socks5/client.h"

namespace torvale {

Result<std::shared_ptr<Outbound>> build_node(const NodeConfig& node, TlsConnectors* connectors) {
    switch (node.kind) {
        case OutboundKind::Direct:
            return std::make_shared<DirectOutbound>(node.kind, node.name, dial_settings_of(node));
        case OutboundKind::Reject:
            return std::make_shared<RefusingOutbound>(node.name, node.kind);
        case OutboundKind::Dns:
            return std::make_shared<DnsOutbound>(node.name);
        case OutboundKind::Rematch:
            return std::make_shared<RefusingOutbound>(
                node.name, node.kind, static_cast<const RematchOptions&>(*node.options).target);
        case OutboundKind::Socks5:
            return build_socks5(node, connectors);
        case OutboundKind::Http:
            return build_http(node, connectors);
        default:
            return fail(ErrorKind::Unsupported,
                        "nodes of the type " + node.type + " can't be used yet");
    }
}

}  // namespace torvale
