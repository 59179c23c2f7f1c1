#pragma once

#include <memory>
#include <string>

#include "proxy/ssr/disguise.h"

namespace torvale::ssr {

// One of several with commas between them.
std::string pick_host(const std::string& hosts);

// Looks like a client that takes up an earlier session of TLS 1.2. Each end proves to the other
// that it knows the server's key; what follows travels in records.
Task<Result<std::unique_ptr<Stream>>> shake_hands_with_ticket(
    std::unique_ptr<Stream> stream, std::shared_ptr<const DisguiseSettings> settings);

}  // namespace torvale::ssr
