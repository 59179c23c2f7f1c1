#pragma once

#include <memory>
#include <vector>

#include "async/task_scope.h"
#include "base/address.h"
#include "dns/resolver.h"
#include "options/tunnel_node.h"
#include "tunnel_stack/tunnel_stack.h"

namespace torvale {

// Looks names up inside a tunnel, by the servers that it brings, so that neither question nor
// answer leaves it. Fails once the tunnel's stack has gone.
std::shared_ptr<dns::Resolver> make_tunnel_resolver(std::weak_ptr<TunnelStack> stack,
                                                    const std::vector<PlainDnsServer>& servers,
                                                    TaskScope scope);

}  // namespace torvale
