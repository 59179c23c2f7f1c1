/*
 * Picks the current node from the account, the connection and the last choice, and returns a copy.
 */
#include "screens/app.h"

namespace torvale {

std::optional<NodeInfo> App::current_node() const {
    const auto nodes = account.nodes();
    const NodeInfo* node = torvale::current_node(*nodes, *connection, preferences->last_node);
    return node ? std::optional(*node) : std::nullopt;
}

}  // namespace torvale
