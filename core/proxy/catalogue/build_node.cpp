#include "proxy/catalogue/build_node.h"

#include <utility>

#include "outbound/multiplexed.h"
#include "proxy/catalogue/kinds.h"

namespace torvale {

Result<std::shared_ptr<Outbound>> build_node(const NodeConfig& node, const NodeSupplies& supplies) {
    const ProxyKind* kind = find_node_kind(node.type);
    if (!kind || !kind->node.build)
        return fail(ErrorKind::Unsupported,
                    "nodes of the type " + node.type + " can't be used yet");
    auto outbound = TRY(kind->node.build(node, supplies));
    // Nobody would take the streams apart where a node has no server, or one that carries packets.
    const bool has_proxy = !outbound->node_info().server.empty() && !outbound->dials_addresses();
    if (!node.mux || !has_proxy) return outbound;
    return multiplex(std::move(outbound), *node.mux, supplies);
}

}  // namespace torvale
