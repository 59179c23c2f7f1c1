#pragma once

#include <functional>
#include <memory>

#include "async/task.h"
#include "base/error.h"
#include "http/url.h"
#include "net/stream.h"
#include "tailnet-node/records.h"

namespace torvale::tailnet {

// Joins the network and tells all news of it for as long as the connection lasts, which ends with
// an error.
Task<Result<>> follow_coordinator(std::unique_ptr<Stream> stream, http::Url url,
                                  JoinRequest request, std::function<void(Netmap)> hear);

// The machine will need a new login.
Task<Result<>> leave_network(std::unique_ptr<Stream> stream, http::Url url, JoinRequest request);

}  // namespace torvale::tailnet
