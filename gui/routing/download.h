#pragma once

#include <functional>
#include <string>
#include <vector>

#include "async/task.h"
#include "base/address.h"
#include "base/error.h"
#include "web/fetch.h"

namespace torvale {

// Whether only this computer's or its user's own network has such an address.
bool is_in_users_network(const IpAddress& ip);

// Gets what a link that somebody pasted leads to, or a file that names such links. It is encrypted,
// bounded in time and size, and never asks anything in the user's own network, nor after a
// redirect or by a name that leads there.
struct PublicDownload {
    std::function<Task<Result<std::vector<IpAddress>>>(std::string host)> resolve;
    Fetch fetch;

    Task<Result<std::string>> get(std::string url) const;
};

// Asks the system.
Task<Result<std::vector<IpAddress>>> resolve_host(std::string host);

}  // namespace torvale
