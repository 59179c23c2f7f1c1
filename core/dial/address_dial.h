#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <iterator>
#include <utility>
#include <vector>

#include "async/race.h"
#include "async/task.h"
#include "async/task_set.h"
#include "base/address.h"
#include "base/error.h"
#include "dial/plan.h"

namespace torvale {

template <class T>
using Connect = std::function<Task<Result<T>>(SocketAddress)>;

namespace detail {

using Addresses = std::vector<IpAddress>;

constexpr auto kDialHeadStart = std::chrono::milliseconds(300);

bool ends_dial(const Error& error);
Error join_errors(std::vector<Error> errors);

template <class T>
Task<Result<T>> dial_in_turn(Addresses addresses, uint16_t port, const Connect<T>* connect) {
    std::vector<Error> errors;
    for (const IpAddress& ip : addresses) {
        Result<T> connection = co_await (*connect)({ip, port});
        if (connection || ends_dial(connection.error())) co_return connection;
        errors.push_back(std::move(connection.error()));
    }
    co_return fail(join_errors(std::move(errors)));
}

template <class T>
Task<Result<T>> dial_at_once(Addresses addresses, uint16_t port, const Connect<T>* connect) {
    constexpr size_t kMost = 64;
    TaskSet<Result<T>> attempts;
    size_t started = 0;
    std::vector<Error> errors;
    while (errors.size() < addresses.size()) {
        for (; started < std::min(addresses.size(), errors.size() + kMost); ++started)
            attempts.start((*connect)({addresses[started], port}));
        Result<T> connection = (co_await attempts.next()).second;
        if (connection || ends_dial(connection.error())) co_return connection;
        errors.push_back(std::move(connection.error()));
    }
    co_return fail(join_errors(std::move(errors)));
}

// Both start together; the head start is only that the second has to wait with its result.
template <class T>
Task<Result<T>> dial_with_head_start(Task<Result<T>> preferred, Task<Result<T>> other) {
    TaskSet<Result<T>> dials;
    const auto head_start_ends = Clock::now() + kDialHeadStart;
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
    Result<T> second = (co_await dials.next()).second;
    if (second) co_return second;
    if (!is_preferred) std::swap(first, second);
    co_return fail(join_errors({std::move(first.error()), std::move(second.error())}));
}

}  // namespace detail

// Connects to one of the plan's addresses, over sockets or inside a tunnel, as `connect` does it.
// `all_at_once` tries up to 64 addresses at the same time. Else those of one family follow each
// other, and where there are both, the preferred one has 300 ms to win against the other. A refusal
// of the core's own ends the dial; other failures come back together as a `JoinedDialError`.
template <class T>
Task<Result<T>> dial_addresses(DialPlan plan, uint16_t port, IpStrategy strategy, bool all_at_once,
                               Connect<T> connect) {
    const auto dial = [&](std::vector<IpAddress> addresses) {
        return (all_at_once ? detail::dial_at_once<T>
                            : detail::dial_in_turn<T>)(std::move(addresses), port, &connect);
    };
    if (plan.v4.empty()) co_return co_await dial(std::move(plan.v6));
    if (plan.v6.empty()) co_return co_await dial(std::move(plan.v4));
    if (all_at_once && strategy == IpStrategy::Dual) {
        std::ranges::copy(plan.v6, std::back_inserter(plan.v4));
        co_return co_await dial(std::move(plan.v4));
    }
    if (strategy == IpStrategy::PreferIpv6) std::swap(plan.v4, plan.v6);
    co_return co_await detail::dial_with_head_start<T>(dial(std::move(plan.v4)),
                                                       dial(std::move(plan.v6)));
}

}  // namespace torvale
