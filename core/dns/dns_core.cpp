#include "dns/dns_core.h"

#include <algorithm>
#include <utility>

#include "base/domain_name.h"
#include "base/random.h"
#include "dns/client_answers.h"
#include "dns/host_names.h"
#include "log/log.h"

namespace torvale::dns {
namespace {

using Mode = DnsConfig::Mode;

constexpr size_t kLeastPayload = 512;
constexpr size_t kMostPayload = 2048;

// How long a datagram the client takes, as far as we trust the networks between.
size_t payload_limit(const Message& query) {
    return query.edns ? std::clamp<size_t>(query.edns->payload_size, kLeastPayload, kMostPayload)
                      : kLeastPayload;
}

// What is sent back for a message that asks no single question. Empty for one that does.
Result<std::vector<uint8_t>> refuse_odd(Bytes bytes) {
    if (bytes.size() < kHeaderSize) return fail(ErrorKind::InvalidData, "dns message is too short");
    const auto header = decode_header(bytes);
    if (header.message.is_response)
        return fail(ErrorKind::InvalidInput, "a dns response in place of a query");
    if (header.message.opcode == 0 && header.questions == 1) return std::vector<uint8_t>();
    Message refusal =
        respond(header.message, header.message.opcode ? Code::NotImplemented : Code::FormatError);
    if (header.message.opcode)
        if (auto whole = decode(bytes)) refusal.questions = std::move(whole->questions);
    return encode(refusal);
}

}  // namespace

Task<Result<std::vector<uint8_t>>> DnsCore::answer(std::vector<uint8_t> bytes, Network transport,
                                                   Asker asker) {
    std::vector<uint8_t> refusal = CO_TRY(refuse_odd(bytes));
    if (!refusal.empty()) co_return refusal;
    const Message query = CO_TRY(decode(bytes));
    auto answer = co_await answer_client(parts_, query, std::move(asker));
    if (!answer) {
        log_debug("[DNS Server] exchange failed: {}", answer.error().text());
        answer = respond(query, Code::ServerFailure);
    }
    answer->edns.reset();
    if (query.edns) answer->edns = Edns{.dnssec_ok = query.edns->dnssec_ok};
    co_return encode(*answer, transport == Network::Udp ? payload_limit(query) : SIZE_MAX);
}

Task<Result<std::vector<uint8_t>>> DnsCore::query(std::vector<uint8_t> message) {
    const Message query = CO_TRY(decode(message));
    const Answer found = CO_TRY(co_await ask_mesh_or_servers(parts_, query, {}));
    Message answer = found.copy();
    answer.id = query.id;
    co_return encode(answer);
}

std::shared_ptr<HostResolver> DnsCore::resolver() {
    return std::make_shared<HostNames>(parts_, true);
}

std::shared_ptr<HostResolver> DnsCore::scriptless_resolver() {
    return std::make_shared<HostNames>(parts_, false);
}

Result<std::optional<RecoveredName>> DnsCore::recover_name(const IpAddress& address) {
    for (const auto& pool : {parts_->fake_ips.v4, parts_->fake_ips.v6})
        if (const std::string* host = pool ? pool->use(address) : nullptr)
            return RecoveredName{*host, DnsMode::FakeIp};
    const GivenName* given = parts_->given_names ? parts_->given_names->find(address) : nullptr;
    if (!given) {
        if (!is_fake_ip(address)) return std::nullopt;
        return fail(ErrorKind::Other, "fake DNS record " + address.text() + " missing");
    }
    RecoveredName name{given->host, DnsMode::RedirHost, address, given->report};
    if (auto entry = hosts_entry(name.host)) {
        name.host = std::move(entry->name);
        if (const auto& addresses = entry->addresses) {
            name.address.reset();
            if (!addresses->empty()) name.address = (*addresses)[random_below(addresses->size())];
        }
    }
    return name;
}

bool DnsCore::is_fake_ip(const IpAddress& address) const {
    return std::ranges::any_of(std::array{parts_->fake_ips.v4, parts_->fake_ips.v6},
                               [&](const auto& pool) { return pool && pool->contains(address); });
}

std::optional<HostsEntry> DnsCore::hosts_entry(std::string_view name) const {
    if (parts_->hosts.is_due()) scope_.start_until_cancelled(parts_->hosts.refresh());
    auto entry = parts_->hosts.find(normalize_domain_name(name));
    // Without IPv6, one of both kinds is reached by its IPv4 addresses.
    if (!parts_->ipv6 && entry && entry->addresses &&
        std::ranges::any_of(*entry->addresses, &IpAddress::is_v4))
        std::erase_if(*entry->addresses, [](const IpAddress& ip) { return !ip.is_v4(); });
    return entry;
}

void DnsCore::network_changed() {
    parts_->system_servers->forget();
    for (const auto& upstream : parts_->upstreams)
        upstream->drop_connections();
    if (below_) below_->network_changed();
}

void DnsCore::clear_cache() {
    parts_->system_servers->forget();
    for (Resolver* resolver : resolvers())
        resolver->clear();
    if (below_) below_->clear_cache();
}

void DnsCore::flush_fake_ips() {
    for (const auto& pool : {parts_->fake_ips.v4, parts_->fake_ips.v6})
        if (pool) pool->clear();
}

void DnsCore::use_ipv6(bool on) {
    parts_->ipv6 = on;
    if (below_) below_->use_ipv6(on);
}

void DnsCore::replace_system_servers(std::vector<SocketAddress> servers) {
    parts_->system_servers->give(std::move(servers));
    network_changed();
    clear_cache();
}

DnsUsage DnsCore::usage() const {
    DnsUsage usage;
    usage.main_cache = {parts_->main->cached_answers(), parts_->main->cache_capacity()};
    for (const Resolver* resolver : resolvers()) {
        usage.cached_answers += resolver->cached_answers();
        usage.cached_bytes += resolver->cached_bytes();
    }
    const auto fill =
        [&](const std::shared_ptr<FakeIpPool>& pool) -> std::optional<DnsUsage::Fill> {
        if (!pool) return std::nullopt;
        usage.fake_bytes += pool->bytes();
        return DnsUsage::Fill{pool->size(), pool->limit()};
    };
    usage.fake_v4 = fill(parts_->fake_ips.v4);
    usage.fake_v6 = fill(parts_->fake_ips.v6);
    return usage;
}

std::vector<Resolver*> DnsCore::resolvers() const {
    std::vector<Resolver*> all;
    for (const auto& resolver :
         {parts_->main, parts_->bootstrap, parts_->proxy_server, parts_->direct})
        if (resolver && std::ranges::find(all, resolver.get()) == all.end())
            all.push_back(resolver.get());
    return all;
}

void DnsCore::take_over_names(DnsCore& previous) {
    DnsParts& old = *previous.parts_;
    if (parts_->given_names && old.given_names) parts_->given_names = old.given_names;
    for (const auto pool : {&FakeIps::v4, &FakeIps::v6}) {
        auto& own = parts_->fake_ips.*pool;
        const auto& before = old.fake_ips.*pool;
        if (!own || !before) continue;
        if (own->is_like(*before)) {
            own = before;
        } else {
            own->take_over(*before);
        }
    }
}

}  // namespace torvale::dns
