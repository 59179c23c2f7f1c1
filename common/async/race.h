#pragma once

#include <coroutine>
#include <exception>
#include <optional>
#include <utility>
#include <variant>

#include "async/loop.h"
#include "async/task.h"
#include "base/error.h"

namespace torvale {

namespace detail {

// What a task left behind: its value, or what it threw.
template <class T>
struct Outcome {
    std::optional<typename Task<T>::Value> value;
    std::exception_ptr exception;

    bool is_there() const { return value || exception; }
    typename Task<T>::Value take() {
        if (exception) std::rethrow_exception(exception);
        return std::move(*value);
    }
    T result() {
        if constexpr (std::is_void_v<T>)
            (void)take();
        else
            return take();
    }
};

// One of several tasks that run side by side inside a coroutine. Destroying it drops the task.
struct Branch {
    struct promise_type : PromiseBase {
        Branch get_return_object() {
            return Branch(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        void return_void() {}
    };

    explicit Branch(std::coroutine_handle<promise_type> c) : coroutine(c) {}
    Branch(const Branch&) = delete;
    ~Branch() { coroutine.destroy(); }

    void start() { coroutine.resume(); }

    std::coroutine_handle<promise_type> coroutine;
};

template <class T>
Branch branch(Task<T> task, Outcome<T>* outcome) {
    try {
        if constexpr (std::is_void_v<T>) {
            co_await std::move(task);
            outcome->value.emplace();
        } else {
            outcome->value.emplace(co_await std::move(task));
        }
    } catch (...) {
        outcome->exception = std::current_exception();
    }
}

// Resumes the awaiting coroutine as soon as the next branch ends.
struct NextOf {
    Branch& first;
    Branch& second;

    bool await_ready() { return false; }
    void await_suspend(std::coroutine_handle<> awaiter) {
        first.coroutine.promise().awaiter = second.coroutine.promise().awaiter = awaiter;
    }
    void await_resume() {}
};

}  // namespace detail

// Runs both and returns the result of the first to finish, which drops the other in the same turn:
// a result is never lost. When `first` is ready at once, `second` never starts.
template <class A, class B>
Task<std::variant<typename Task<A>::Value, typename Task<B>::Value>> race(Task<A> first,
                                                                          Task<B> second) {
    using Result = std::variant<typename Task<A>::Value, typename Task<B>::Value>;
    detail::Outcome<A> a;
    detail::Outcome<B> b;
    detail::Branch branch_a = detail::branch(std::move(first), &a);
    branch_a.start();
    if (a.is_there()) co_return Result(std::in_place_index<0>, a.take());
    detail::Branch branch_b = detail::branch(std::move(second), &b);
    branch_b.start();
    if (!b.is_there()) co_await detail::NextOf{branch_a, branch_b};
    if (a.is_there()) co_return Result(std::in_place_index<0>, a.take());
    co_return Result(std::in_place_index<1>, b.take());
}

// Runs both to their ends, or drops one when the other fails.
Task<Result<>> try_both(Task<Result<>> first, Task<Result<>> second);

// Drops the task when the time is over and fails with `TimedOut`.
template <class T>
Task<Result<T>> timeout(Clock::duration limit, Task<Result<T>> task) {
    auto outcome = co_await race(std::move(task), sleep(limit));
    if (outcome.index() == 1) co_return fail(ErrorKind::TimedOut);
    co_return std::get<0>(std::move(outcome));
}

// The same with a moment; absent: there is no limit.
template <class T>
Task<Result<T>> within(std::optional<Clock::time_point> deadline, Task<Result<T>> task) {
    if (!deadline) co_return co_await std::move(task);
    co_return co_await timeout(*deadline - Clock::now(), std::move(task));
}

inline Task<Result<>> timeout(Clock::duration limit, Task<> task) {
    auto outcome = co_await race(std::move(task), sleep(limit));
    if (outcome.index() == 1) co_return fail(ErrorKind::TimedOut);
    co_return Result<>{};
}

}  // namespace torvale
