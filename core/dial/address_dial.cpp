#include "dial/address_dial.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "async/race.h"
#include "async/task_set.h"
#include "dial/refusal.h"

namespace torvale {
namespace {

using Connection = Result<std::unique_ptr<Stream>>;
using Addresses = std::vector<IpAddress>;

constexpr auto kHeadStart = std::chrono::milliseconds(300);

// The core has decided against the dial or can't make it: other addresses would fare no better.
// What a remote server refuses says nothing about the next address.
bool is_final(const Error& error) {
    if (is_resource_exhaustion(error)) return true;
    const auto* refusal = error.find<DialRefusal>();
    return refusal && refusal->reason != DialRefusal::Reason::TargetRefused;
}

Error join(std::vector<Error> errors) {
    if (errors.empty()) return {ErrorKind::NotFound, "no address to dial"};
    for (Error& error : errors)
        if (error.find<DialRefusal>() || is_resource_exhaustion(error)) return std::move(error);
    if (errors.size() == 1) return std::move(errors[0]);
    const ErrorKind kind = errors[0].kind;
    auto joined = std::make_shared<JoinedDialError>();
    joined->errors = std::move(errors);
    return {kind, std::move(joined)};
}

Task<Connection> dial_in_turn(Addresses addresses, uint16_t port, const Connect* connect) {
    std::vector<Error> errors;
    for (const IpAddress& ip : addresses) {
        Connection connection = co_await (*connect)({ip, port});
        if (connection || is_final(connection.error())) co_return connection;
        errors.push_back(std::move(connection.error()));
    }
    co_return fail(join(std::move(errors)));
}

Task<Connection> dial_at_once(Addresses addresses, uint16_t port, const Connect* connect) {
    TaskSet<Connection> attempts;
    for (const IpAddress& ip : addresses)
        attempts.start((*connect)({ip, port}));
    std::vector<Error> errors;
    while (errors.size() < addresses.size()) {
        Connection connection = (co_await attempts.next()).second;
        if (connection || is_final(connection.error())) co_return connection;
        errors.push_back(std::move(connection.error()));
    }
    co_return fail(join(std::move(errors)));
}

// Both start together; the head start is only that the second has to wait with its result.
Task<Connection> dial_with_head_start(Task<Connection> preferred, Task<Connection> other) {
    TaskSet<Connection> dials;
    const auto head_start_ends = Clock::now() + kHeadStart;
    dials.start(std::move(preferred));
    dials.start(std::move(other));
    auto [number, first] = co_await dials.next();
    const bool is_preferred = number == 0;
    if (first && is_preferred) co_return std::move(first);
    if (first) {
        auto late = co_await race(dials.next(), sleep(head_start_ends - Clock::now()));
        if (late.index() == 0 && std::get<0>(late).second)
            co_return std::move(std::get<0>(late).second);
        co_return std::move(first);
    }
    Connection second = (co_await dials.next()).second;
    if (second) co_return second;
    if (!is_preferred) std::swap(first, second);
    co_return fail(join({std::move(first.error()), std::move(second.error())}));
}

}  // namespace

Task<Result<std::unique_ptr<Stream>>> dial_addresses(DialPlan plan, uint16_t port,
                                                     IpStrategy strategy, bool all_at_once,
                                                     Connect connect) {
    const auto dial = [&](Addresses addresses) {
        return (all_at_once ? dial_at_once : dial_in_turn)(std::move(addresses), port, &connect);
    };
    if (plan.v4.empty()) co_return co_await dial(std::move(plan.v6));
    if (plan.v6.empty()) co_return co_await dial(std::move(plan.v4));
    if (all_at_once && strategy == IpStrategy::Dual) {
        std::ranges::copy(plan.v6, std::back_inserter(plan.v4));
        co_return co_await dial(std::move(plan.v4));
    }
    if (strategy == IpStrategy::PreferIpv6) std::swap(plan.v4, plan.v6);
    co_return co_await dial_with_head_start(dial(std::move(plan.v4)), dial(std::move(plan.v6)));
}

}  // namespace torvale
