#pragma once

#include <memory>

#include "dial/host_resolver.h"
#include "dns/dns_parts.h"

namespace torvale::dns {

// Finds addresses for the core itself: never fake ones.
class HostNames final : public HostResolver {
  public:
    // Without scripts, names that have one are looked up like any other.
    HostNames(std::weak_ptr<DnsParts> parts, bool asks_scripts)
        : parts_(std::move(parts)), asks_scripts_(asks_scripts) {}

    Task<Result<ResolvedAddresses>> resolve_host(std::string host, IpStrategy strategy,
                                                 Asker asker) override;
    Task<Result<std::vector<uint8_t>>> lookup_ech_config(std::string host, Asker asker) override;

  private:
    const std::weak_ptr<DnsParts> parts_;
    const bool asks_scripts_;
};

}  // namespace torvale::dns
