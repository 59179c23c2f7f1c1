#pragma once

#include "api/context.h"
#include "ipc/dns.h"

namespace torvale {

// Asks whom the core would ask, past the profile's hosts and fake addresses.
Task<ipc::ApiResult<ipc::DnsQueryResult>> query_dns(ApiContext* api, ipc::DnsQueryParams params);

}  // namespace torvale
