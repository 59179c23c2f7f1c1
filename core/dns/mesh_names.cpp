#include "dns/mesh_names.h"

#include <chrono>
#include <optional>
#include <utility>

#include "async/race.h"
#include "async/task_set.h"
#include "dial/refusal.h"

namespace torvale::dns {
namespace {

using namespace std::chrono_literals;

constexpr auto kSettleLimit = 5s;

Task<Result<bool>> settle(Mesh mesh, std::string host) {
    bool was_withdrawn = false;
    for (;;) {
        switch (mesh->claim_state(host)) {
            case NameClaim::Claimed:
                co_return true;
            case NameClaim::NotClaimed:
                if (was_withdrawn)
                    co_return fail(ErrorKind::NotConnected,
                                   "tailnet DNS claim was withdrawn during handover");
                co_return false;
            case NameClaim::Withdrawn:
                was_withdrawn = true;
                break;
            case NameClaim::Pending:
                break;
        }
        co_await mesh->claims_changed();
    }
}

// Asks for another name in place of the query's. The answer is about the name that was asked for.
Task<Result<Message>> ask_as(MeshRouteView* mesh, Message query, std::string candidate) {
    const auto name = Name::parse(candidate);
    if (!name) co_return fail(ErrorKind::InvalidInput, "not a domain name: " + candidate);
    const Name asked = query.questions[0].name;
    for (Question& question : query.questions)
        question.name = *name;
    Message answer =
        CO_TRY(decode(CO_TRY(co_await mesh->query(std::move(candidate), encode(query)))));
    for (Record& record : answer.answers)
        if (record.name == *name) record.name = asked;
    co_return answer;
}

Task<Result<std::vector<IpAddress>>> find_addresses(Mesh mesh, std::string host, Type type) {
    auto query = make_query(host, type);
    if (!query) co_return std::vector<IpAddress>();
    const Message answer = CO_TRY(co_await ask_mesh(std::move(mesh), std::move(*query)));
    co_return addresses_in(answer.answers);
}

}  // namespace

Task<Result<bool>> belongs_to_mesh(Mesh mesh, std::string host) {
    if (!mesh) co_return false;
    auto settled = co_await race(settle(std::move(mesh), std::move(host)), sleep(kSettleLimit));
    if (settled.index() == 1)
        co_return fail(ErrorKind::TimedOut, "tailnet DNS claims did not settle before deadline");
    co_return std::get<0>(std::move(settled));
}

Task<Result<Message>> ask_mesh(Mesh mesh, Message query) {
    const std::string asked = query.questions.empty() ? "" : query.questions[0].name.text();
    Result<Message> answer = fail(ErrorKind::NotFound);
    const std::vector<std::string> candidates = mesh->search_names(asked);
    if (candidates.empty()) {
        auto reply = co_await mesh->query(asked, encode(query));
        answer = reply ? decode(*reply) : fail(reply.error());
    }
    for (const std::string& candidate : candidates) {
        answer = co_await ask_as(mesh.get(), query, candidate);
        if (answer && answer->code != Code::NameError) break;
    }
    if (answer) address_to(query, *answer);
    co_return answer;
}

Task<Result<ResolvedAddresses>> look_up_in_mesh(Mesh mesh, std::string host, IpStrategy strategy) {
    TaskSet<Result<std::vector<IpAddress>>> lookups;
    if (strategy != IpStrategy::Ipv6) lookups.start(find_addresses(mesh, host, Type::A));
    if (strategy != IpStrategy::Ipv4) lookups.start(find_addresses(mesh, host, Type::Aaaa));
    ResolvedAddresses found;
    std::optional<Error> failure;
    for (int left = strategy == IpStrategy::Ipv4 || strategy == IpStrategy::Ipv6 ? 1 : 2; left;
         --left) {
        auto [number, addresses] = co_await lookups.next();
        if (!addresses && (!failure || number == 0)) failure = addresses.error();
        if (!addresses) continue;
        for (const IpAddress& address : *addresses)
            (address.is_v4() ? found.v4 : found.v6).push_back(address);
    }
    if (!found.v4.empty() || !found.v6.empty()) co_return found;
    if (failure) co_return fail(*failure);
    co_return fail(refuse_dial(DialRefusal::Reason::IpNotFound, std::move(host)));
}

}  // namespace torvale::dns
