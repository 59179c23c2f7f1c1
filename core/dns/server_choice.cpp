#include "dns/server_choice.h"

#include <algorithm>
#include <optional>

#include "async/race.h"
#include "async/task_set.h"
#include "base/text.h"
#include "dns/record_data.h"
#include "regex/shared_time.h"

namespace torvale::dns {
namespace {

Error timed_out() {
    return {ErrorKind::TimedOut, "dns exchange timed out"};
}

using Answers = TaskSet<Result<Message>>;

// What there is while no answer is good.
struct Second {
    std::optional<GroupAnswer> without_address;
    std::optional<Error> error;  // the first
};

Task<Result<GroupAnswer>> first_good(const UpstreamGroup* group, Answers* answers,
                                     bool needs_address, Second* second) {
    for (size_t left = group->size(); left; --left) {
        auto [number, answer] = co_await answers->next();
        if (answer && (needs_address ||
                       (answer->code != Code::ServerFailure && answer->code != Code::Refused))) {
            GroupAnswer good{std::move(*answer), (*group)[number]->name()};
            if (!needs_address || !addresses_in(good.message.answers).empty()) co_return good;
            second->without_address = std::move(good);
            continue;
        }
        if (second->error) continue;
        second->error = answer
                            ? Error(ErrorKind::Other, "server failure: " + code_text(answer->code))
                            : answer.error();
    }
    co_return fail(ErrorKind::Other);
}

// Null: the question is for the main servers.
const UpstreamGroup* find_group(const NamePolicy* policy, const std::string& name) {
    if (!policy || name.empty()) return nullptr;
    const NamePolicy::Group* own = policy->names.find(name);
    if (own && !(*own)->empty()) return own->get();
    const SharedTime time;
    for (const auto& [list, group] : policy->lists)
        if (!group->empty() && list->matches(name)) return group.get();
    return nullptr;
}

bool is_good(const ServerChoice& servers, const Result<GroupAnswer>& answer) {
    if (!answer) return false;
    const auto addresses = addresses_in(answer->message.answers);
    return !addresses.empty() && std::ranges::none_of(addresses, [&](const IpAddress& address) {
        return std::ranges::any_of(servers.fallback_addresses,
                                   [&](const auto& filter) { return filter->matches(address); });
    });
}

Task<Result<GroupAnswer>> ask_main_or_fallback(std::shared_ptr<const ServerChoice> servers,
                                               Message query, Asker asker) {
    TaskSet<Result<GroupAnswer>> groups;
    groups.start(ask_group(servers->main, query, asker));
    if (!servers->asks_fallback_late) groups.start(ask_group(servers->fallback, query, asker));
    std::optional<Result<GroupAnswer>> fallback;
    for (;;) {
        auto [number, answer] = co_await groups.next();
        if (number == 1) {
            fallback = std::move(answer);
            continue;
        }
        if (is_good(*servers, answer)) co_return answer;
        break;
    }
    if (fallback) co_return std::move(*fallback);
    if (!servers->asks_fallback_late) co_return (co_await groups.next()).second;
    if (Clock::now() >= *asker.deadline) co_return fail(timed_out());
    co_return co_await ask_group(servers->fallback, std::move(query), std::move(asker));
}

}  // namespace

Task<Result<GroupAnswer>> ask_group(UpstreamGroup group, Message query, Asker asker,
                                    bool know_different_names) {
    const bool needs_address = know_different_names && asks_for_address(query.questions.front());
    for (const auto& upstream : group)
        if (upstream->is_exclusive()) {
            Message answer =
                CO_TRY(co_await upstream->exchange(std::move(query), std::move(asker)));
            co_return GroupAnswer{std::move(answer), upstream->name(), false};
        }
    const auto deadline = *asker.deadline;
    Answers answers;
    for (const auto& upstream : group)
        answers.start(upstream->exchange(query, asker));
    Second second;
    auto outcome = co_await race(first_good(&group, &answers, needs_address, &second),
                                 sleep(deadline - Clock::now()));
    const bool is_late = outcome.index() == 1;
    if (!is_late && std::get<0>(outcome)) co_return std::move(std::get<0>(outcome));
    if (second.without_address) co_return std::move(*second.without_address);
    std::optional<Error>& first_error = second.error;
    if (is_late && !first_error) first_error = timed_out();
    const ErrorKind kind = is_late       ? ErrorKind::TimedOut
                           : first_error ? first_error->kind
                                         : ErrorKind::Other;
    co_return fail(kind, "all DNS requests failed" +
                             (first_error ? ", first error: " + first_error->text() : ""));
}

Task<Result<GroupAnswer>> ask_servers(std::shared_ptr<const ServerChoice> servers, Message query,
                                      Asker asker) {
    const Question question = query.questions.front();
    const bool wants_address = asks_for_address(question);
    const std::string name = to_lower(question.name.text());
    const UpstreamGroup* group = find_group(servers->policy.get(), name);
    bool asks_both = false;
    if (!group && wants_address && !servers->fallback.empty()) {
        const bool is_for_fallback =
            !name.empty() && std::ranges::any_of(servers->fallback_names, [&](const auto& filter) {
                return filter->matches(name);
            });
        if (is_for_fallback) group = &servers->fallback;
        asks_both = !is_for_fallback;
    }
    if (!group) group = &servers->main;
    const bool know_different_names = servers->know_different_names && group == &servers->main;
    auto answer =
        asks_both
            ? co_await ask_main_or_fallback(servers, std::move(query), std::move(asker))
            : co_await ask_group(*group, std::move(query), std::move(asker), know_different_names);
    if (answer) answer->is_cacheable |= wants_address;
    co_return answer;
}

}  // namespace torvale::dns
