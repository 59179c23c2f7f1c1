#include "dns/build.h"

#include <fmt/format.h>

#include <utility>

#include "async/runtime.h"
#include "base/ip_range_set.h"
#include "dns/dns_core.h"
#include "dns/fake_ip_store.h"
#include "dns/host_names.h"
#include "dns/upstream_factory.h"
#include "geo/domain_set.h"
#include "log/log.h"

namespace torvale {

using namespace dns;

namespace {

using Mode = DnsConfig::Mode;

constexpr size_t kGivenNames = 65536;
constexpr size_t kFakeIps = 65536;

// Answers from abroad, where the fallback knows better.
class ForeignAddresses final : public IpMatcher {
  public:
    ForeignAddresses(std::shared_ptr<const IpMatcher> home, bool is_local)
        : home_(std::move(home)), is_local_(is_local) {}

    bool matches(const IpAddress& address) const override {
        return !address.is_local_network() && (is_local_ || !home_->matches(address));
    }

  private:
    const std::shared_ptr<const IpMatcher> home_;
    const bool is_local_;
};

struct FilterFault final : ErrorCause {
    Error behind;

    explicit FilterFault(Error error) : behind(std::move(error)) {}
    std::string text() const override {
        return "load GeoIP dns fallback filter error, " + behind.text();
    }
    const Error* source() const override { return &behind; }
};

// `make_group` makes clients of a list of servers.
template <class MakeGroup>
Result<std::shared_ptr<const NamePolicy>> read_policy(const std::vector<DnsPolicyEntry>& entries,
                                                      std::string_view list,
                                                      RuleResources& resources,
                                                      MakeGroup make_group) {
    using Match = DnsPolicyEntry::Match;
    auto policy = std::make_shared<NamePolicy>();
    NamePolicy::Group group;
    const auto add = [&](const DnsPolicyEntry& entry) -> Result<> {
        if (entry.match == Match::Domain) return policy->names.insert(entry.name, group);
        auto names = entry.match == Match::GeoSite ? resources.geosite(entry.name)
                                                   : resources.domain_rule_set(entry.name);
        policy->lists.emplace_back(TRY(std::move(names)), group);
        return {};
    };
    for (size_t i = 0; i < entries.size(); ++i) {
        const auto& upstreams = entries[i].upstreams;
        if (i == 0 || upstreams != entries[i - 1].upstreams)
            group = std::make_shared<const UpstreamGroup>(TRY(make_group(*upstreams)));
        if (auto added = add(entries[i]); !added)
            return fail(added.error().while_doing(fmt::format("{}[{}]", list, i)));
    }
    return policy;
}

class Builder {
  public:
    Builder(const DnsConfig& config, const DnsEnvironment& environment, RuleResources& resources,
            std::shared_ptr<SystemServers> system_servers)
        : config_(config),
          environment_(environment),
          resources_(resources),
          dialing_(std::make_shared<const DialEnvironment>(
              environment.sockets, environment.socket_options, environment.tunnel, environment.mesh,
              environment.listener, parts_)),
          system_(make_system_upstream(system_servers)),
          factory_(dialing_, system_, environment.tls, environment.scope, config.prefer_h3) {
        parts_->system_servers = std::move(system_servers);
        parts_->dialing = dialing_;
        parts_->local_servers = environment.local_servers;
    }

    Result<PartsPtr> build(const std::vector<HostsRecord>& hosts) {
        DnsParts& parts = *parts_;
        parts.ipv6 = environment_.ipv6;
        parts.answers_ipv6 = config_.ipv6;
        parts.mesh = environment_.mesh;
        parts.scripts = std::make_shared<ScriptedNames>(environment_.scripts, direct_dialer());
        const bool reads_file = config_.enable && config_.use_system_hosts;
        parts.hosts = TRY(
            Hosts::build(hosts, reads_file ? std::make_shared<HostsFile>("/etc/hosts") : nullptr));
        if (config_.enable) {
            TRY(set_up_clients());
            TRY(set_up_resolvers());
        } else {
            parts.main = parts.bootstrap = make_resolver({.main = {system_}});
        }
        parts.upstreams = factory_.all();
        return parts_;
    }

  private:
    std::shared_ptr<UpstreamDialer> direct_dialer() const {
        return std::make_shared<UpstreamDialer>(dialing_, UpstreamDialer::Way::Direct, "", nullptr);
    }

    std::shared_ptr<Upstream> make_system_upstream(std::shared_ptr<SystemServers> servers) const {
        std::vector<SocketAddress> otherwise;
        if (!config_.enable)
            for (const char* address : {"114.114.114.114", "8.8.8.8"})
                otherwise.push_back({*IpAddress::parse(address), 53});
        return std::make_shared<SystemUpstream>(std::move(servers), std::move(otherwise), dialing_);
    }

    Result<> set_up_clients() {
        DnsParts& parts = *parts_;
        parts.mode = config_.mode;
        parts.answers_hosts = config_.use_hosts;
        if (config_.mode == Mode::Normal) return {};
        parts.given_names = std::make_shared<GivenNames>(kGivenNames);
        if (config_.mode != Mode::FakeIp) return {};

        const FakeIpSettings& settings = config_.fake_ip;
        const auto range6 = parts.ipv6 && parts.answers_ipv6 ? settings.range6 : std::nullopt;
        if (!settings.range && !range6)
            return fail(
                ErrorKind::InvalidInput,
                "disallow `fake-ip-range` and `fake-ip-range6` both empty with fake-ip mode");
        if (settings.range) parts.fake_ips.v4 = TRY(FakeIpPool::create(*settings.range, kFakeIps));
        if (range6) parts.fake_ips.v6 = TRY(FakeIpPool::create(*range6, kFakeIps));
        parts.fake_ips.filter = TRY(FakeIpFilter::build(settings, resources_));
        parts.fake_ips.ttl = std::max(settings.ttl, 1u);
        return {};
    }

    Result<> set_up_resolvers() {
        DnsParts& parts = *parts_;
        parts.bootstrap =
            make_resolver({.main = TRY(factory_.make_group(config_.default_nameserver, false))});
        factory_.look_up_with(parts.bootstrap);

        const bool by_rules = config_.respect_rules;
        ServerChoice servers{.main = TRY(factory_.make_group(config_.nameserver, by_rules))};
        servers.policy =
            TRY(build_policy(config_.nameserver_policy, by_rules, "dns.nameserver-policy"));
        servers.fallback = TRY(factory_.make_group(config_.fallback, by_rules));
        servers.asks_fallback_late = config_.fallback_lazy_query;
        TRY(add_fallback_filter(servers));
        parts.main = make_resolver(std::move(servers));

        if (!config_.proxy_server_nameserver.empty()) {
            ServerChoice own{.main =
                                 TRY(factory_.make_group(config_.proxy_server_nameserver, false))};
            own.policy = TRY(build_policy(config_.proxy_server_nameserver_policy, false,
                                          "dns.proxy-server-nameserver-policy"));
            parts.proxy_server = make_resolver(std::move(own));
        }
        if (!config_.direct_nameserver.empty()) {
            ServerChoice own{.main = TRY(factory_.make_group(config_.direct_nameserver, false))};
            if (config_.direct_follows_policy) own.policy = parts.main->servers()->policy;
            parts.direct = make_resolver(std::move(own));
        }
        return {};
    }

    std::shared_ptr<Resolver> make_resolver(ServerChoice servers) const {
        ResolverSettings settings{.servers = std::move(servers)};
        if (config_.ipv6_timeout)
            settings.ipv6_wait = std::chrono::milliseconds(config_.ipv6_timeout);
        if (config_.cache_size > 0) settings.cache_size = size_t(config_.cache_size);
        if (config_.arc_cache) settings.cache_policy = CachePolicy::Adaptive;
        return std::make_shared<Resolver>(std::move(settings), environment_.scope,
                                          environment_.events);
    }

    Result<std::shared_ptr<const NamePolicy>> build_policy(
        const std::vector<DnsPolicyEntry>& entries, bool by_rules, std::string_view list) {
        return read_policy(entries, list, resources_, [&](const auto& upstreams) {
            return factory_.make_group(upstreams, by_rules);
        });
    }

    Result<> add_fallback_filter(ServerChoice& servers) {
        const DnsFallbackFilter& filter = config_.fallback_filter;
        if (filter.geoip && filter.geoip_code.empty()) {
            log_warning(
                "DNS fallback-filter.geoip is on without a geoip-code; the GeoIP filter is "
                "skipped");
        } else if (filter.geoip) {
            auto home = resources_.geoip(filter.geoip_code);
            if (!home)
                return fail({home.error().kind, std::make_shared<const FilterFault>(home.error())});
            servers.fallback_addresses.push_back(
                std::make_shared<ForeignAddresses>(std::move(*home), filter.geoip_code == "lan"));
        }
        if (!filter.networks.empty()) {
            IpRanges ranges;
            for (const IpNetwork& network : filter.networks)
                ranges.add(network);
            servers.fallback_addresses.push_back(std::make_shared<IpRangeSet>(std::move(ranges)));
        }
        const auto faulty = [](const Error& error, std::string_view what, size_t i) {
            return fail(error.while_doing(fmt::format("DNS {}[{}] format error", what, i)));
        };
        if (!filter.domains.empty()) {
            DomainSetBuilder names;
            for (size_t i = 0; i < filter.domains.size(); ++i)
                if (auto added = names.add(filter.domains[i]); !added)
                    return faulty(added.error(), "FallbackDomain", i);
            servers.fallback_names.push_back(
                std::make_shared<const DomainSet>(std::move(names).build()));
        }
        for (size_t i = 0; i < filter.geosite.size(); ++i) {
            auto names = resources_.geosite(filter.geosite[i]);
            if (!names) return faulty(names.error(), "FallbackGeosite", i);
            servers.fallback_names.push_back(std::move(*names));
        }
        return {};
    }

    const DnsConfig& config_;
    const DnsEnvironment& environment_;
    RuleResources& resources_;
    const PartsPtr parts_ = std::make_shared<DnsParts>();
    const std::shared_ptr<const DialEnvironment> dialing_;
    const std::shared_ptr<Upstream> system_;
    UpstreamFactory factory_;
};

struct Input {
    DnsConfig config;
    std::vector<HostsRecord> hosts;
    std::shared_ptr<RuleResources> resources;
    DnsEnvironment environment;
};

// The lists behind it may be large, so this runs beside the main loop.
Result<std::pair<std::shared_ptr<DnsCore>, PartsPtr>> build(Input& input) {
    const DnsEnvironment& environment = input.environment;
    const auto system_servers =
        std::make_shared<SystemServers>(environment.system_servers, environment.own_addresses);
    std::shared_ptr<DnsCore> below;
    PartsPtr parts_below;
    if (environment.mesh) {
        DnsEnvironment without_mesh = environment;
        without_mesh.mesh = nullptr;
        Builder builder(input.config, without_mesh, *input.resources, system_servers);
        parts_below = TRY(builder.build(input.hosts));
        below = std::make_shared<DnsCore>(parts_below, nullptr, environment.scope);
    }
    Builder builder(input.config, environment, *input.resources, system_servers);
    return std::pair(std::make_shared<DnsCore>(TRY(builder.build(input.hosts)), std::move(below),
                                               environment.scope),
                     std::move(parts_below));
}

}  // namespace

Result<> check_dns_lists(const DnsConfig& config, RuleResources& resources) {
    if (!config.enable) return {};
    if (config.mode == Mode::FakeIp) TRY(FakeIpFilter::build(config.fake_ip, resources));
    const auto nobody = [](const auto&) { return Result<UpstreamGroup>(); };
    TRY(read_policy(config.nameserver_policy, "dns.nameserver-policy", resources, nobody));
    TRY(read_policy(config.proxy_server_nameserver_policy, "dns.proxy-server-nameserver-policy",
                    resources, nobody));
    return {};
}

Task<Result<BuiltDns>> build_dns(DnsConfig config, std::vector<HostsRecord> hosts,
                                 std::shared_ptr<RuleResources> resources,
                                 DnsEnvironment environment, std::shared_ptr<DnsEngine> previous) {
    const auto home = environment.fake_ip_home;
    Input input{std::move(config), std::move(hosts), std::move(resources), std::move(environment)};
    auto [core, parts_below] = CO_TRY(
        co_await run_blocking([input = std::move(input)]() mutable { return build(input); }));
    if (const auto before = std::dynamic_pointer_cast<DnsCore>(previous))
        core->take_over_names(*before);
    if (home) co_await load_fake_ips(core, home);
    BuiltDns built{.scriptless_resolver = core->scriptless_resolver()};
    built.engine = std::move(core);
    if (parts_below) built.mesh_resolver = std::make_shared<HostNames>(parts_below, false);
    co_return built;
}

}  // namespace torvale
