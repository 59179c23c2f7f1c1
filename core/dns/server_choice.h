#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "async/task.h"
#include "base/error.h"
#include "base/matchers.h"
#include "dns/domain_map.h"
#include "dns/upstream.h"

namespace torvale::dns {

struct GroupAnswer {
    Message message;
    std::string upstream;
    bool is_cacheable = true;
};

// Asks all servers of the group at once and takes the first good answer. One that says that the
// server failed or refuses isn't good. Ends at the asker's deadline. Where the servers know
// different names, an answer without an address counts only when there is no other.
Task<Result<GroupAnswer>> ask_group(UpstreamGroup group, Message query, Asker asker,
                                    bool know_different_names = false);

// Names that have servers of their own: single patterns first, then lists in their order.
struct NamePolicy {
    using Group = std::shared_ptr<const UpstreamGroup>;  // many names may have the same servers

    DomainMap<Group> names;
    std::vector<std::pair<std::shared_ptr<const DomainMatcher>, Group>> lists;
};

// The servers of one resolver, and who of them is asked what. An address from the main servers that
// a filter catches, or none at all, gives way to what the fallback says.
struct ServerChoice {
    UpstreamGroup main;
    bool know_different_names = false;         // the main servers do
    std::shared_ptr<const NamePolicy> policy;  // may be null
    UpstreamGroup fallback;
    std::vector<std::shared_ptr<const DomainMatcher>> fallback_names;
    std::vector<std::shared_ptr<const IpMatcher>> fallback_addresses;
    bool asks_fallback_late = false;  // only when the main servers' answer is no use
};

// The query has a question.
Task<Result<GroupAnswer>> ask_servers(std::shared_ptr<const ServerChoice> servers, Message query,
                                      Asker asker);

}  // namespace torvale::dns
