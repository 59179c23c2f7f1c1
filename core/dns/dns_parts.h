#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "dns/cache.h"
#include "dns/config.h"
#include "dns/engine.h"
#include "dns/fake_ip_filter.h"
#include "dns/fake_ip_pool.h"
#include "dns/hosts.h"
#include "dns/local_servers.h"
#include "dns/mesh_names.h"
#include "dns/resolver.h"
#include "dns/scripted_names.h"
#include "dns/system_upstream.h"

namespace torvale::dns {

// The names behind real addresses that clients got.
struct GivenName {
    std::string host;
    std::optional<uint64_t> report;  // of the query that gave it out
};
using GivenNames = Cache<IpAddress, GivenName>;

struct FakeIps {
    std::shared_ptr<FakeIpPool> v4;  // either may be null
    std::shared_ptr<FakeIpPool> v6;
    FakeIpFilter filter;
    uint32_t ttl = 1;

    // Whether clients got this address for the name. Others of the same range may be real, where a
    // router gives out fake ones too.
    bool is_of(const IpAddress& address, std::string_view host) const;
};

// What a DNS engine is made of. Looking up names for the core and answering its clients use the
// same parts, and keep them alive while they wait.
struct DnsParts {
    DnsConfig::Mode mode = DnsConfig::Mode::Normal;
    bool ipv6 = false;           // the core uses it at all
    bool answers_ipv6 = false;   // clients may hear of it, if so
    bool answers_hosts = false;  // clients hear what `hosts` says

    Hosts hosts;
    FakeIps fake_ips;
    std::shared_ptr<GivenNames> given_names;  // null when nobody wants to know

    std::shared_ptr<Resolver> main;
    std::shared_ptr<Resolver> bootstrap;     // finds the servers of the others
    std::shared_ptr<Resolver> proxy_server;  // null: `main` does it, as for the next one
    std::shared_ptr<Resolver> direct;
    UpstreamGroup upstreams;  // of all resolvers
    std::shared_ptr<const DialEnvironment> dialing;
    std::shared_ptr<LocalServers> local_servers;
    std::shared_ptr<SystemServers> system_servers;
    std::shared_ptr<ScriptedNames> scripts;
    Mesh mesh;

    Resolver& resolver_for(ResolvePurpose purpose) const;
};

using PartsPtr = std::shared_ptr<DnsParts>;

// From the mesh for a name of its own, else from the servers.
Task<Result<Answer>> ask_mesh_or_servers(PartsPtr parts, Message query, Asker asker);

}  // namespace torvale::dns
