#pragma once

#include <coroutine>
#include <utility>

#include "async/loop.h"
#include "async/task.h"

namespace torvale {

// A coroutine that nobody awaits. Post it to a loop, which starts it and from then on owns it; one
// that is never started is dropped like any other function object.
class RootTask {
  public:
    struct promise_type : detail::PromiseBase {
        Waiter self;  // on the loop's list of its own tasks

        RootTask get_return_object() {
            return RootTask(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        std::suspend_never final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { std::terminate(); }
    };

    RootTask(RootTask&& other) noexcept : coroutine_(std::exchange(other.coroutine_, {})) {}
    ~RootTask() {
        if (coroutine_) coroutine_.destroy();
    }

    void operator()() {
        auto coroutine = std::exchange(coroutine_, {});
        coroutine.promise().self.coroutine = coroutine;
        Loop::here().own(coroutine.promise().self);
        coroutine.resume();
    }

  private:
    explicit RootTask(std::coroutine_handle<promise_type> coroutine) : coroutine_(coroutine) {}

    std::coroutine_handle<promise_type> coroutine_;
};

}  // namespace torvale
