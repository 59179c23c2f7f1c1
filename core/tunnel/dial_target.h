#pragma once

#include <memory>

#include "async/task.h"
#include "base/address.h"
#include "base/error.h"
#include "dial/context.h"
#include "dial/host_resolver.h"
#include "tunnel/connection_start.h"

namespace torvale {

// What an outbound is asked to reach.
struct DialTarget {
    Address address;
    std::shared_ptr<const ResolvedAddresses> resolved;  // of the name, if it had to be looked up
};

// The destination as the outbound gets it: an address where the hosts or an earlier answer have
// one, the name otherwise. A direct way to something that the mesh serves becomes a way through the
// mesh.
Task<Result<DialTarget>> find_target(DialJob job);

// The context of a connection's first dial. Refuses to send the mesh's own traffic into the mesh.
Result<DialContext> start_dial(const DialJob& job, const DialTarget& target,
                               Clock::time_point deadline);

}  // namespace torvale
