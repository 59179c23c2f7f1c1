#pragma once

#include <memory>

#include "async/task_scope.h"
#include "tls/connector.h"

namespace torvale {

// Adds to the connectors of plain TLS those of servers that hide behind other sites, by REALITY or
// JLS. `scope` is for what goes on when such a server turns out to be the other site.
std::shared_ptr<TlsConnectors> with_camouflage(std::shared_ptr<TlsConnectors> plain,
                                               std::shared_ptr<const TrustStore> trust,
                                               TaskScope scope);

}  // namespace torvale
