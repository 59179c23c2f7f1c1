#pragma once

#include <memory>

#include "base/error.h"
#include "proxy/hysteria2/realm.h"
#include "server/quic_server.h"
#include "server/supplies.h"

namespace torvale::hysteria2 {

// Makes a server behind a NAT known to its realm, through the port that its clients come to.
Result<std::shared_ptr<PortGuest>> make_realm_guest(const HysteriaRealm& options,
                                                    const ServerSupplies& supplies);

}  // namespace torvale::hysteria2
