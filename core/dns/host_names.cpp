#include "dns/host_names.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "base/big_endian.h"
#include "base/domain_name.h"
#include "base/text.h"
#include "dial/refusal.h"
#include "dns/record_data.h"

namespace torvale::dns {
namespace {

// Nothing when the only family that is wanted has no address.
std::optional<ResolvedAddresses> choose(const std::vector<IpAddress>& addresses,
                                        IpStrategy strategy) {
    ResolvedAddresses found;
    for (const IpAddress& ip : addresses) {
        if (ip.is_v4() && strategy != IpStrategy::Ipv6) found.v4.push_back(ip);
        if (!ip.is_v4() && strategy != IpStrategy::Ipv4) found.v6.push_back(ip);
    }
    const bool wants_both = strategy != IpStrategy::Ipv4 && strategy != IpStrategy::Ipv6;
    if (!wants_both && found.v4.empty() && found.v6.empty()) return {};
    return found;
}

Task<std::vector<IpAddress>> ask_script_servers(PartsPtr parts, std::string script,
                                                std::vector<SocketAddress> servers,
                                                std::string host, Asker asker) {
    std::vector<IpAddress> addresses;
    for (const Type type : {Type::A, Type::Aaaa}) {
        const auto query = make_query(host, type);
        if (!query) continue;
        const auto answer =
            co_await parts->scripts->ask_named_servers(script, servers, *query, asker);
        if (answer) std::ranges::copy(addresses_in(answer->answers), std::back_inserter(addresses));
    }
    co_return addresses;
}

// What its servers have said about each type that is wanted; absent unless all of it is known.
std::optional<std::vector<IpAddress>> remembered(DnsParts& parts, const std::string& script,
                                                 const std::string& host, IpStrategy strategy) {
    std::vector<IpAddress> addresses;
    for (const Type type : {Type::A, Type::Aaaa}) {
        if (strategy == (type == Type::A ? IpStrategy::Ipv6 : IpStrategy::Ipv4)) continue;
        const auto query = make_query(host, type);
        const auto answer = query ? parts.scripts->remembered(script, *query) : std::nullopt;
        if (!answer) return {};
        std::ranges::copy(addresses_in(answer->answers), std::back_inserter(addresses));
    }
    return addresses;
}

Task<std::optional<ResolvedAddresses>> ask_script(PartsPtr parts, std::string script,
                                                  std::string host, IpStrategy strategy,
                                                  Asker asker) {
    if (const auto known = remembered(*parts, script, host, strategy))
        co_return choose(*known, strategy);
    DnsScriptAnswer answer = co_await parts->scripts->ask(script, host);
    if (const auto* found = std::get_if<ScriptAddresses>(&answer))
        co_return choose(found->addresses, strategy);
    if (auto* servers = std::get_if<ScriptServers>(&answer))
        co_return choose(
            co_await ask_script_servers(parts, std::move(script), std::move(servers->servers),
                                        std::move(host), std::move(asker)),
            strategy);
    co_return std::nullopt;
}

Task<Result<ResolvedAddresses>> look_up(PartsPtr parts, std::string host, IpStrategy strategy,
                                        Asker asker, bool asks_scripts) {
    if (strategy == IpStrategy::Ipv6 && !parts->ipv6)
        co_return fail(refuse_dial(DialRefusal::Reason::Ipv6Disabled));
    if (parts->hosts.is_due()) co_await parts->hosts.refresh();
    const std::string name = normalize_domain_name(host);
    const std::string* script = asks_scripts ? parts->hosts.find_script(name) : nullptr;
    if (script)
        if (auto found = co_await ask_script(parts, *script, name, strategy, asker))
            co_return std::move(*found);
    if (const auto entry = parts->hosts.find(name)) {
        host = entry->name;
        if (entry->addresses)
            if (auto found = choose(*entry->addresses, strategy)) co_return std::move(*found);
    }

    if (const auto literal = IpAddress::parse(trim(host, "[]"))) {
        if (auto found = choose({*literal}, strategy)) co_return std::move(*found);
        co_return fail(ErrorKind::InvalidInput, "ip version error");
    }
    if (!parts->ipv6) strategy = IpStrategy::Ipv4;
    if (CO_TRY(co_await belongs_to_mesh(parts->mesh, host)))
        co_return co_await look_up_in_mesh(parts->mesh, std::move(host), strategy);
    ResolvedAddresses found = CO_TRY(
        co_await parts->resolver_for(asker.purpose).look_up(host, strategy, std::move(asker)));
    const auto is_fake = [&](const IpAddress& ip) { return parts->fake_ips.is_of(ip, host); };
    std::erase_if(found.v4, is_fake);
    std::erase_if(found.v6, is_fake);
    if (found.v4.empty() && found.v6.empty())
        co_return fail(ErrorKind::Other, "the DNS server for " + host + " asks this core in turn");
    co_return found;
}

// Its length, and then that many bytes.
bool is_ech_config_list(Bytes value) {
    return value.size() > 2 && big_endian<uint16_t>(value.first(2)) == value.size() - 2;
}

Error engine_is_gone() {
    return {ErrorKind::NotConnected, "the DNS engine was replaced"};
}

}  // namespace

Task<Result<ResolvedAddresses>> HostNames::resolve_host(std::string host, IpStrategy strategy,
                                                        Asker asker) {
    PartsPtr parts = parts_.lock();
    if (!parts) co_return fail(engine_is_gone());
    const auto deadline = asker.deadline;
    auto found =
        look_up(std::move(parts), std::move(host), strategy, std::move(asker), asks_scripts_);
    if (!deadline) co_return co_await std::move(found);
    co_return co_await timeout(*deadline - Clock::now(), std::move(found));
}

Task<Result<std::vector<uint8_t>>> HostNames::lookup_ech_config(std::string host, Asker asker) {
    PartsPtr parts = parts_.lock();
    if (!parts) co_return fail(engine_is_gone());
    auto query = make_query(host, Type::Https);
    if (!query) co_return fail(refuse_dial(DialRefusal::Reason::IpNotFound, std::move(host)));
    const Answer answer =
        CO_TRY(co_await ask_mesh_or_servers(std::move(parts), std::move(*query), std::move(asker)));
    for (const Record& record : answer.message->answers) {
        if (record.type != Type::Https) continue;
        const auto config = service_parameter(record, ServiceKey::Ech);
        if (config && is_ech_config_list(*config))
            co_return std::vector<uint8_t>(config->begin(), config->end());
    }
    co_return fail(ErrorKind::Other, "no ECH config found in DNS records");
}

}  // namespace torvale::dns
