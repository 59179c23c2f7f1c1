#pragma once

#include <memory>
#include <vector>

#include "async/task_scope.h"
#include "base/address.h"
#include "dial/context.h"
#include "dial/host_resolver.h"
#include "dns/upstream_dialer.h"
#include "options/vpn_node.h"
#include "vpn/stack.h"

namespace torvale {

// Looks names up inside a tunnel, by the servers that it brings, so that neither question nor
// answer leaves it. Fails once the tunnel's stack has gone.
std::shared_ptr<HostResolver> make_vpn_resolver(std::weak_ptr<VpnStack> stack,
                                                const std::vector<PlainDnsServer>& servers,
                                                TaskScope scope);

// The same over any way into the network behind a node.
std::shared_ptr<HostResolver> make_inside_resolver(std::shared_ptr<dns::ServerDialer> way,
                                                   const std::vector<PlainDnsServer>& servers,
                                                   TaskScope scope);

// For a dial that has its names looked up there.
DialContext resolving_by(std::shared_ptr<HostResolver> resolver, DialContext context);

}  // namespace torvale
