#pragma once

#include <memory>
#include <optional>

#include "transport/client_transport.h"
#include "transport/xhttp_carrier.h"

namespace torvale {

// Carries each stream in ordinary requests to `server`: its answers too, unless they come from
// `download`. Those of REALITY are as few as can be. Fails where the settings are wrong.
Result<std::shared_ptr<ClientTransport>> make_xhttp_client(
    const XhttpSettings& settings, const XhttpCarrier::Server& server,
    const std::optional<XhttpCarrier::Server>& download, bool has_reality, TaskScope scope);

}  // namespace torvale
