#pragma once

#include "dial/host_resolver.h"

namespace torvale {

// Asks the system's own resolver, on the blocking pool.
class SystemResolver final : public HostResolver {
  public:
    Task<Result<ResolvedAddresses>> resolve_host(std::string host, IpStrategy strategy,
                                                 Asker asker) override;
    Task<Result<std::vector<uint8_t>>> lookup_ech_config(std::string host, Asker asker) override;
};

}  // namespace torvale
