#pragma once

#include <memory>

#include "net/stream.h"
#include "transport/upgrade_request.h"

namespace torvale {

// Goes over to what the request asks for, on a fresh stream to the server. Where the first bytes
// may travel in the request, that leaves with them.
Task<Result<std::unique_ptr<Stream>>> upgrade(std::unique_ptr<Stream> stream,
                                              std::shared_ptr<const UpgradeRequest> request);

}  // namespace torvale
