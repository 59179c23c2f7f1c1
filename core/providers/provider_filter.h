#pragma once

#include "base/error.h"
#include "providers/proxy_provider_config.h"
#include "yaml/value.h"

namespace torvale {

// Of the texts that the provider writes into each of its nodes, beside the name.
uint64_t size_of_settings(const ProxyProviderConfig& provider);

// The entries of a provider that its filters let pass, with the provider's settings and names
// written into them: in the order of the filter's patterns, each name once. `entries` are mappings.
// Fails when nothing is left.
Result<YamlSequence> filter_provider_entries(const ProxyProviderConfig& provider,
                                             const YamlSequence& entries);

}  // namespace torvale
