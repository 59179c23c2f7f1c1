#pragma once

#include <string>
#include <vector>

#include "dns/config.h"
#include "options/notes.h"
#include "yaml/value.h"

namespace torvale {

// Reads the section `dns`, which holds its defaults. `ipv6` is the setting of the profile's root.
// Throws an `OptionError`.
DnsConfig read_dns_section(const YamlMapping& dns, bool ipv6, std::vector<OptionNote>& notes);

// The lists of the section that name an interface's DHCP server, each once.
std::vector<std::string> dns_lists_with_dhcp(const DnsConfig& config);

}  // namespace torvale
