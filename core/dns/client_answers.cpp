#include "dns/client_answers.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "async/race.h"
#include "base/domain_name.h"
#include "base/text.h"
#include "dns/plain_upstream.h"
#include "dns/record_data.h"

namespace torvale::dns {
namespace {

using Mode = DnsConfig::Mode;
using MaybeMessage = std::optional<Message>;

constexpr uint32_t kHostsTtl = 10;

bool is_service(Type type) {
    return type == Type::Https || type == Type::Svcb;
}

void strip_hints(Message& answer, std::span<const ServiceKey> hints) {
    for (auto* section : {&answer.answers, &answer.additionals})
        for (Record& record : *section)
            if (is_service(record.type)) remove_service_parameters(record, hints);
}

Record alias_record(const Name& name, const Name& alias) {
    const std::string& wire = alias.wire();
    return {name, Type::Cname, kInternet, kHostsTtl, {wire.begin(), wire.end()}};
}

// Those of the type that was asked for.
Message answer_with(const Message& query, const std::vector<IpAddress>& addresses, uint32_t ttl) {
    const Question& question = query.questions[0];
    Message answer = respond_empty(query);
    for (const IpAddress& ip : addresses)
        if (question.type == (ip.is_v4() ? Type::A : Type::Aaaa))
            answer.answers.push_back(address_record(question.name, ip, ttl));
    return answer;
}

void remember_name(DnsParts& parts, const std::vector<IpAddress>& addresses,
                   const std::string& name, std::optional<uint64_t> report) {
    constexpr size_t kMostOfOne = 48;  // programs try the first ones
    if (!parts.given_names) return;
    for (const IpAddress& ip : addresses | std::views::take(kMostOfOne))
        parts.given_names->insert(ip, {name, report});
}

bool tells_ipv6(const DnsParts& parts) {
    return parts.ipv6 && parts.answers_ipv6;
}

// Whether clients hear something else than what the servers say.
bool has_own_answer(const DnsParts& parts, const Message& query, std::string_view name) {
    const Type type = query.questions[0].type;
    if (type == Type::Aaaa && !tells_ipv6(parts)) return true;
    return parts.mode == Mode::FakeIp &&
           (type == Type::A || type == Type::Aaaa || is_service(type)) &&
           !parts.fake_ips.filter.spares(name);
}

Message own_answer(const DnsParts& parts, const Message& query, std::string_view name) {
    const Type type = query.questions[0].type;
    if (is_service(type) || (type == Type::Aaaa && !tells_ipv6(parts))) return respond_empty(query);
    const auto& pool = type == Type::A ? parts.fake_ips.v4 : parts.fake_ips.v6;
    if (!pool || name.empty()) return respond_empty(query);  // nobody connects to the root
    return answer_with(query, {pool->address_for(name)}, parts.fake_ips.ttl);
}

// Fake addresses have no signatures, as those of most names. Another server that misses one gets
// the truth, but only where that is signed: some want to check every name by themselves. They wait
// for less than two seconds.
constexpr std::chrono::seconds kPatienceForTruth{1};

bool is_signed(const Message& answer) {
    static constexpr Type kSignature{46};
    const auto has_one = [](const std::vector<Record>& records) {
        return std::ranges::find(records, kSignature, &Record::type) != records.end();
    };
    return has_one(answer.answers) || has_one(answer.authorities);
}

// What the servers have found.
Message hand_out(DnsParts& parts, const Message& query, const std::string& name,
                 const Answer& found) {
    const Question& question = query.questions[0];
    Message answer = found.copy();
    address_to(query, answer);
    answer.authoritative = true;
    if (asks_for_address(question)) {
        std::vector<IpAddress> addresses = addresses_in(answer.answers);
        std::erase_if(addresses, [](const IpAddress& ip) { return !ip.is_of_one_host(); });
        remember_name(parts, addresses, name, found.report);
    }
    return answer;
}

// To the server that was asked: directly, or the way that the name itself would go.
Task<Result<Message>> pass_on(PartsPtr parts, UpstreamDialer::Way way, Message query,
                              SocketAddress server, bool may_be_fake = false) {
    constexpr std::chrono::seconds kLimit{5};
    LocalServers& local = *parts->local_servers;
    const Question question = query.questions[0];
    const bool is_for_core = query.recursion_desired && way == UpstreamDialer::Way::Direct;
    std::string name = normalize_domain_name(question.name.text());
    if (!is_for_core) name = local.alias_of(name);
    PlainUpstream upstream(server, Network::Udp,
                           std::make_shared<UpstreamDialer>(parts->dialing, way, name, nullptr));
    const bool is_own = may_be_fake && has_own_answer(*parts, query, name);
    auto answer = co_await timeout(is_own ? kPatienceForTruth : kLimit,
                                   upstream.exchange(query, {ResolvePurpose::App}));
    if (is_own && !(answer && is_signed(*answer))) co_return own_answer(*parts, query, name);
    if (!answer) co_return answer;
    local.follow(*answer);
    if (is_for_core) local.pass_by(question, *answer);
    // Programs connect to what they get by way of another server, too.
    if (asks_for_address(question)) remember_name(*parts, addresses_in(answer->answers), name, {});
    co_return answer;
}

// `name` is what the question asks for.
Task<Result<Message>> answer_by_others(PartsPtr parts, Message query, std::string name,
                                       Asker asker) {
    if (CO_TRY(co_await belongs_to_mesh(parts->mesh, name)))
        co_return co_await ask_mesh(parts->mesh, std::move(query));
    // Servers that go from zone to zone need the truth from whom they ask.
    if (asker.caught_for && !query.recursion_desired)
        co_return co_await pass_on(std::move(parts), way_for_programs(asker.caught_for->ip),
                                   std::move(query), *asker.caught_for);
    const bool is_checking =
        parts->mode == Mode::FakeIp && asker.caught_for && query.checking_disabled;
    const bool is_own = has_own_answer(*parts, query, name);
    if (is_own && !is_checking) co_return own_answer(*parts, query, name);
    auto asking = parts->main->answer(query, std::move(asker));
    const auto found = is_own ? co_await timeout(kPatienceForTruth, std::move(asking))
                              : co_await std::move(asking);
    const bool is_whole = is_checking && found && is_signed(*found->message);
    if (is_own && !is_whole) co_return own_answer(*parts, query, name);
    if (!found) co_return fail(found.error());
    Message answer = hand_out(*parts, query, name, *found);
    if (!is_service(query.questions[0].type) || is_whole) co_return answer;
    if (!tells_ipv6(*parts)) strip_hints(answer, {{ServiceKey::Ipv6Hint}});
    // With its addresses at hand, a client wouldn't ask for them, and the name behind a connection
    // would stay unknown.
    if (parts->mode == Mode::FakeIp)
        strip_hints(answer, {{ServiceKey::Ipv4Hint, ServiceKey::Ipv6Hint}});
    co_return answer;
}

Task<Result<MaybeMessage>> answer_by_script(PartsPtr parts, std::string script, Message query,
                                            std::string name, Asker asker) {
    if (auto known = parts->scripts->remembered(script, query)) co_return std::move(known);
    DnsScriptAnswer said = co_await parts->scripts->ask(script, name);
    if (const auto* found = std::get_if<ScriptAddresses>(&said)) {
        const int64_t ttl = found->ttl ? found->ttl->count() : kHostsTtl;
        Message answer =
            answer_with(query, found->addresses, uint32_t(std::clamp<int64_t>(ttl, 0, UINT32_MAX)));
        remember_name(*parts, addresses_in(answer.answers), name, {});
        co_return std::move(answer);
    }
    if (auto* named = std::get_if<ScriptServers>(&said))
        co_return CO_TRY(co_await parts->scripts->ask_named_servers(
            std::move(script), std::move(named->servers), std::move(query), std::move(asker)));
    co_return std::nullopt;
}

// The answer to the alias, led by the record that says so.
Task<Result<Message>> answer_by_alias(PartsPtr parts, Message query, std::string alias,
                                      Asker asker) {
    const auto name = Name::parse(alias);
    Message query_for_alias = query;
    if (name) query_for_alias.questions[0].name = *name;
    Message answer = CO_TRY(co_await answer_by_others(std::move(parts), std::move(query_for_alias),
                                                      std::move(alias), std::move(asker)));
    address_to(query, answer);
    if (name)
        answer.answers.insert(answer.answers.begin(), alias_record(query.questions[0].name, *name));
    co_return answer;
}

Task<Result<Message>> answer_here(PartsPtr parts, Message query, Asker asker) {
    const Question& question = query.questions[0];
    std::string name = normalize_domain_name(question.name.text());
    if (!parts->answers_hosts || !asks_for_address(question))
        co_return co_await answer_by_others(std::move(parts), std::move(query), std::move(name),
                                            std::move(asker));

    if (parts->hosts.is_due()) co_await parts->hosts.refresh();
    if (const std::string* script = parts->hosts.find_script(name))
        if (auto answer = CO_TRY(co_await answer_by_script(parts, *script, query, name, asker)))
            co_return std::move(*answer);
    if (question.type == Type::Cname) {
        const std::string* alias = parts->hosts.find_alias(name);
        if (const auto target = alias ? Name::parse(*alias) : std::nullopt) {
            Message answer = respond_empty(query);
            answer.answers.push_back(alias_record(question.name, *target));
            co_return answer;
        }
    } else if (auto entry = parts->hosts.find(name)) {
        if (entry->addresses) co_return answer_with(query, *entry->addresses, kHostsTtl);
        co_return co_await answer_by_alias(std::move(parts), std::move(query),
                                           std::move(entry->name), std::move(asker));
    }
    co_return co_await answer_by_others(std::move(parts), std::move(query), std::move(name),
                                        std::move(asker));
}

}  // namespace

Task<Result<Message>> answer_client(PartsPtr parts, Message query, Asker asker) {
    const auto server = asker.caught_for;
    if (!server) co_return co_await answer_here(std::move(parts), std::move(query), asker);
    LocalServers& local = *parts->local_servers;
    if (!local.waits_for(query)) {
        if (query.recursion_desired) local.note_way(query.questions[0], *server);
        // To answer it, the core may ask the very server that has sent it, or need a node whose
        // address that one is to find.
        auto first = co_await race(answer_here(parts, query, std::move(asker)),
                                   local.until_it_waits_for(&query));
        if (auto* answer = std::get_if<0>(&first)) co_return std::move(*answer);
    }
    // Where it only checks signatures for a program, that isn't for the core's sake.
    const bool is_checking = parts->mode == Mode::FakeIp && query.edns && query.edns->dnssec_ok;
    const bool is_for_program = is_checking && !local.waits_for(query, false);
    const auto way = is_for_program ? way_for_programs(server->ip) : UpstreamDialer::Way::Direct;
    const bool may_be_fake = is_for_program && query.recursion_desired;
    co_return co_await pass_on(std::move(parts), way, std::move(query), *server, may_be_fake);
}

}  // namespace torvale::dns
