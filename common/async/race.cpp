/*
 * Runs two tasks side by side and ends at the first failure; the branches' destructors then drop
 * whatever is still running.
 */
#include "async/race.h"

namespace torvale {

Task<Result<>> try_both(Task<Result<>> first, Task<Result<>> second) {
    using Outcome = detail::Outcome<Result<>>;
    const auto failed = [](const Outcome& o) { return o.exception || (o.value && !*o.value); };
    Outcome a, b;
    detail::Branch branch_a = detail::branch(std::move(first), &a);
    branch_a.start();
    if (failed(a)) co_return a.take();
    detail::Branch branch_b = detail::branch(std::move(second), &b);
    branch_b.start();
    // A success alone doesn't end the wait: the other branch may still fail.
    while (!failed(a) && !failed(b) && !(a.is_there() && b.is_there()))
        co_await detail::NextOf{branch_a, branch_b};
    co_return failed(a) ? a.take() : b.take();
}

}  // namespace torvale
