#pragma once

#include <memory>

#include "dns/engine.h"

// Stands in for DNS until that can be built from a profile: names are resolved by the system.
namespace torvale {

std::shared_ptr<DnsEngine> interim_dns();

}  // namespace torvale
