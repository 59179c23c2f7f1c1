#pragma once

#include <condition_variable>
#include <deque>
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
    ~BlockingPool();  // waits for the running functions and drops the others

    void post(Loop::Function function);

  private:
    void work();

    static constexpr size_t kMostThreads = 64;

    std::mutex mutex_;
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

    Loop& main_loop() { return main_; }
    Loop& next_worker();  // each in turn; the main loop when there are none
    BlockingPool& blocking_pool() { return blocking_; }

    // Runs the task on the main loop, on the calling thread, and returns its result. Tasks that are
    // left are dropped. Once per runtime.
    template <class T>
    T run(Task<T> task) {
        detail::Outcome<T> outcome;
        main_.post(run_root(std::move(task), &outcome, &main_));
        main_.run();
        stop_workers();
        return outcome.result();
    }

    // As many workers as the process may use processors, or what TORVALE_WORKERS says.
    static size_t default_workers();

  private:
    template <class T>
    static RootTask run_root(Task<T> task, detail::Outcome<T>* outcome, Loop* loop) {
        detail::Branch branch = detail::branch(std::move(task), outcome);
        struct Stop {
            Loop* loop;
            ~Stop() { loop->stop(); }
        } stop{loop};
        branch.start();
        if (!outcome->is_there()) co_await detail::NextOf{branch, branch};
    }

    void stop_workers();

    Loop main_;
    std::vector<std::unique_ptr<Loop>> workers_;
    std::vector<std::thread> threads_;
    std::atomic<size_t> next_ = 0;
    BlockingPool blocking_;  // the first to go: what it finishes is posted to the loops
};

namespace detail {

// An answer on its way from another thread to the loop that waits for it. Whoever works on it holds
// an `Answer`; dropping that without a value tells the caller that the work was dropped.
template <class T>
struct Call {
    Loop& home;
    Gate* gate;  // null once the caller has gone; touched on its loop only
    Outcome<T> outcome;
    Token abandoned;
};

template <class T>
class Answer {
  public:
    explicit Answer(std::shared_ptr<Call<T>> call) : call_(std::move(call)) {}
    Answer(Answer&&) = default;
    ~Answer() {
        if (!call_ || call_->abandoned.is_cancelled()) return;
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

    const Token& abandoned() const { return call_->abandoned; }

    void give(auto& function) {
        try {
            if constexpr (std::is_void_v<T>) {
                function();
                outcome.value.emplace();
            } else {
                outcome.value.emplace(function());
            }
        } catch (...) {
            outcome.exception = std::current_exception();
        }
    }

    Outcome<T> outcome;

  private:
    std::shared_ptr<Call<T>> call_;
};

// Lets `start` pass the answer's holder to another thread, and waits for it.
template <class T, class Start>
Task<T> ask(Start start) {
    Gate gate;
    auto call = std::make_shared<Call<T>>(Loop::here(), &gate);
    start(Answer<T>(call));
    struct Leave {
        Call<T>& call;
        OutsideWork work;
        ~Leave() {
            call.gate = nullptr;
            call.abandoned.cancel();
        }
    } leave{*call};
    co_await gate;
    co_return call->outcome.result();
}

template <class T>
RootTask answer(Answer<T> answer, Task<T> task) {
    if (answer.abandoned().is_cancelled()) co_return;
    try {
        auto ended = co_await race(std::move(task), answer.abandoned().wait());
        if (ended.index() == 0) answer.outcome.value.emplace(std::get<0>(std::move(ended)));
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
    return detail::ask<T>([&loop, task = std::move(task)](detail::Answer<T> answer) mutable {
        loop.post(detail::answer(std::move(answer), std::move(task)));
    });
}

// Runs a function on the blocking pool. It owns what it works on: when the call is dropped, a
// function that has begun runs to its end unheard.
template <class F, class T = std::invoke_result_t<F&>>
Task<T> run_blocking(F function) {
    return detail::ask<T>([function = std::move(function)](detail::Answer<T> answer) mutable {
        Loop::here().runtime().blocking_pool().post(
            [answer = std::move(answer), function = std::move(function)]() mutable {
                if (!answer.abandoned().is_cancelled()) answer.give(function);
            });
    });
}

}  // namespace torvale
