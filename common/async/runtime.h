#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <thread>
#include <type_traits>
#include <utility>
#include <vector>

#include "async/event.h"
#include "async/loop.h"
#include "async/race.h"
#include "async/root_task.h"
#include "async/task.h"

namespace torvale {

// Threads for work that would hold a loop: files, parsing, compiling. They start when needed and
// end when idle.
class BlockingPool {
  public:
    explicit BlockingPool(size_t most_threads) : most_threads_(most_threads) {}
    ~BlockingPool();  // waits for the running functions and drops the others

    void post(Loop::Function function);

    size_t waiting() const;  // functions that no thread has taken yet

  private:
    void work();

    const size_t most_threads_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Loop::Function> waiting_;
    size_t threads_ = 0;
    size_t idle_ = 0;
    bool stopping_ = false;
};

// All threads of the program: the main loop, which owns what connections share, worker loops for
// what is a connection's own, and the blocking pool. Without workers everything runs on the main
// loop.
class Runtime {
  public:
    explicit Runtime(size_t workers = 0, Loop::Time time = Loop::Time::Real);
    ~Runtime();

    Loop& next_worker();  // each in turn; the main loop when there are none
    size_t workers() const { return workers_.size(); }
    BlockingPool& blocking_pool() { return blocking_; }
    BlockingPool& heavy_pool() { return heavy_; }

    // Runs the task on the main loop, on the calling thread, and returns its result. Tasks that are
    // left are dropped: on the main loop none of them runs once this one has ended. Once per
    // runtime. `host` is that of Loop::run.
    template <class T>
    T run(Task<T> task, const Loop::Host& host = nullptr) {
        detail::Outcome<T> outcome;
        // Goes after those it leaves behind, as they may point into it.
        detail::Branch branch = detail::branch(std::move(task), &outcome);
        main_.post(run_until_ended(&branch, &main_));
        main_.run(host);
        stop_workers();
        return outcome.result();
    }

    // As many workers as the process may use processors, or what TORVALE_WORKERS says.
    static size_t default_workers();

  private:
    static RootTask run_until_ended(detail::Branch* branch, Loop* loop);
    void stop_workers();

    Loop main_;
    std::vector<std::unique_ptr<Loop>> workers_;
    std::vector<std::thread> threads_;
    std::atomic<size_t> next_ = 0;

    // The first to go: what they finish is posted to the loops.
    BlockingPool blocking_{64};
    BlockingPool heavy_{4};
};

namespace detail {

// A question to another thread, shared by both sides.
template <class T>
struct Call {
    Loop& home;
    Gate* gate;  // null once the caller has gone; touched on its loop only
    Outcome<T> outcome;
    std::atomic<bool> abandoned = false;
    std::coroutine_handle<> answering;  // touched on the loop that was asked only
};

// Held by whoever works on the answer. Dropping it without one tells the caller so.
template <class T>
class Answer {
  public:
    explicit Answer(std::shared_ptr<Call<T>> call) : call_(std::move(call)) {}
    Answer(Answer&&) = default;
    ~Answer() {
        if (!call_) return;
        if (call_->answering) call_->answering = {};
        if (call_->abandoned) return;
        if (!outcome.is_there())
            outcome.exception =
                std::make_exception_ptr(std::runtime_error("the loop that was asked has ended"));
        Loop& home = call_->home;
        home.post([call = std::move(call_), outcome = std::move(outcome)]() mutable {
            if (!call->gate) return;
            call->outcome = std::move(outcome);
            call->gate->open();
        });
    }

    bool is_abandoned() const { return call_->abandoned; }
    void is_given_by(std::coroutine_handle<> coroutine) { call_->answering = coroutine; }

    Outcome<T> outcome;

  private:
    std::shared_ptr<Call<T>> call_;
};

// Lets `start` pass the answer's holder to another thread, and waits for it. A caller that is
// dropped meanwhile drops the coroutine that answers on `there`.
template <class T, class Start>
Task<T> ask(Start start, Loop* there) {
    struct Leave {
        std::shared_ptr<Call<T>> call;
        Loop* there;
        OutsideWork work;
        ~Leave() {
            const bool answered = std::exchange(call->gate, nullptr)->is_open;
            if (answered) return;
            call->abandoned = true;
            if (there)
                there->post([call = call] {
                    if (call->answering) call->answering.destroy();
                });
        }
    };
    Gate gate;
    Leave leave{std::make_shared<Call<T>>(Loop::here(), &gate), there};
    start(Answer<T>(leave.call));
    co_await gate;
    co_return leave.call->outcome.result();
}

struct OwnHandle {
    std::coroutine_handle<> handle;

    bool await_ready() { return false; }
    bool await_suspend(std::coroutine_handle<> own) {
        handle = own;
        return false;
    }
    std::coroutine_handle<> await_resume() { return handle; }
};

template <class T>
RootTask answer(Answer<T> answer, Task<T> task) {
    if (answer.is_abandoned()) co_return;
    answer.is_given_by(co_await OwnHandle{});
    try {
        if constexpr (std::is_void_v<T>) {
            co_await std::move(task);
            answer.outcome.value.emplace();
        } else {
            answer.outcome.value.emplace(co_await std::move(task));
        }
    } catch (...) {
        answer.outcome.exception = std::current_exception();
    }
}

template <class T>
void answer(Answer<T>& answer, auto& function) {
    if (answer.is_abandoned()) return;
    try {
        if constexpr (std::is_void_v<T>) {
            function();
            answer.outcome.value.emplace();
        } else {
            answer.outcome.value.emplace(function());
        }
    } catch (...) {
        answer.outcome.exception = std::current_exception();
    }
}

}  // namespace detail

// Runs the task on another loop and comes back with its result. Dropping the call drops the task a
// moment later, so give it only what it owns. Throws when that loop has ended: a shutdown in the
// wrong order.
template <class T>
Task<T> on(Loop& loop, Task<T> task) {
    auto start = [&loop, task = std::move(task)](detail::Answer<T> answer) mutable {
        loop.post(detail::answer(std::move(answer), std::move(task)));
    };
    return detail::ask<T>(std::move(start), &loop);
}

// Runs a function on the blocking pool. It owns what it works on: when the call is dropped, a
// function that has begun runs to its end unheard.
template <class F, class T = std::invoke_result_t<F&>>
Task<T> run_blocking(F function, BlockingPool& (Runtime::*pool)() = &Runtime::blocking_pool) {
    auto start = [pool, function = std::move(function)](detail::Answer<T> answer) mutable {
        (Loop::here().runtime().*pool)().post(
            [answer = std::move(answer), function = std::move(function)]() mutable {
                detail::answer(answer, function);
            });
    };
    return detail::ask<T>(std::move(start), nullptr);
}

// The same for work that keeps a processor busy for long or needs much memory. Only a few of these
// run at a time, so that connections don't feel them.
template <class F>
auto run_heavy(F function) {
    return run_blocking(std::move(function), &Runtime::heavy_pool);
}

// For code that may block: calls `work` for every number below `count`, some of them side by side.
void work_in_parallel(size_t count, const std::function<void(size_t)>& work);

}  // namespace torvale
