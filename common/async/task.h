#pragma once

#include <cassert>
#include <coroutine>
#include <cstdint>
#include <exception>
#include <new>
#include <optional>
#include <type_traits>
#include <utility>
#include <variant>

#include "async/frame_pool.h"

namespace torvale {

namespace detail {

// What the promises of all coroutines have in common: pooled frames, and a jump to whoever awaits.
struct PromiseBase {
    static void* operator new(size_t size) { return frame_pool.take(size); }
    static void operator delete(void* frame, size_t size) { frame_pool.give_back(frame, size); }

    struct ResumeAwaiter {
        bool await_ready() noexcept { return false; }
        template <class Promise>
        std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> done) noexcept {
            return done.promise().awaiter;
        }
        void await_resume() noexcept {}
    };

    std::suspend_always initial_suspend() noexcept { return {}; }
    ResumeAwaiter final_suspend() noexcept { return {}; }
    void unhandled_exception() noexcept { exception = std::current_exception(); }

    std::coroutine_handle<> awaiter = std::noop_coroutine();
    std::exception_ptr exception;
};

template <class T>
struct ReturnedValue {
    std::optional<T> value;

    template <class U>
    void return_value(U&& returned) {
        value.emplace(std::forward<U>(returned));
    }
};

template <>
struct ReturnedValue<void> {
    void return_void() {}
};

}  // namespace detail

// The result of an asynchronous function. It does nothing until it is awaited, has one owner and
// one awaiter, and stays on the loop where it runs. Destroying it stops the work where it stands,
// so clean up in destructors, never behind a co_await.
//
// An ordinary function may return one too: a value that is ready, or a small lambda that does the
// work when the task is awaited and returns either. Neither costs a coroutine frame, which is how a
// stream layer stays free while data flows.
template <class T = void>
class [[nodiscard]] Task {
  public:
    using Value = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

    struct promise_type : detail::PromiseBase, detail::ReturnedValue<T> {
        Task get_return_object() {
            return Task(std::coroutine_handle<promise_type>::from_promise(*this));
        }
    };

    template <class U>
        requires(std::is_convertible_v<U &&, Value> &&
                 !std::is_same_v<std::remove_cvref_t<U>, Task>)
    Task(U&& value) : state_(State::Ready), value_(std::forward<U>(value)) {}

    template <class Start>
        requires(std::is_trivially_copyable_v<Start> && sizeof(Start) <= 3 * sizeof(void*) &&
                 requires(Start& start) {
                     { start() } -> std::same_as<Task>;
                 })
    Task(Start start) : state_(State::Deferred), deferred_{call<Start>, {}} {
        ::new (&deferred_.captures) Start(start);
    }

    Task(Task&& other) noexcept : state_(other.state_) {
        switch (state_) {
            case State::Gone:
                break;
            case State::Coroutine:
                coroutine_ = other.coroutine_;
                other.state_ = State::Gone;
                break;
            case State::Ready:
                ::new (&value_) Value(std::move(other.value_));
                break;
            case State::Deferred:
                deferred_ = other.deferred_;
                break;
        }
    }

    ~Task() {
        if (state_ == State::Coroutine) coroutine_.destroy();
        if (state_ == State::Ready) value_.~Value();
    }

    bool await_ready() {
        while (state_ == State::Deferred) {
            Deferred start = deferred_;
            ::new (static_cast<void*>(this)) Task(start.call(start.captures));
        }
        assert(state_ == State::Ready || (state_ == State::Coroutine && !coroutine_.done()));
        return state_ == State::Ready;
    }

    std::coroutine_handle<> await_suspend(std::coroutine_handle<> awaiter) noexcept {
        coroutine_.promise().awaiter = awaiter;
        return coroutine_;
    }

    [[nodiscard]] T await_resume() {
        if (state_ == State::Coroutine && coroutine_.promise().exception)
            std::rethrow_exception(coroutine_.promise().exception);
        if constexpr (!std::is_void_v<T>)
            return std::move(state_ == State::Coroutine ? *coroutine_.promise().value : value_);
    }

  private:
    enum class State : uint8_t { Gone, Coroutine, Ready, Deferred };

    struct Deferred {
        Task (*call)(void** captures);
        void* captures[3];
    };

    template <class Start>
    static Task call(void** captures) {
        Start start = *std::launder(reinterpret_cast<Start*>(captures));
        return start();
    }

    explicit Task(std::coroutine_handle<promise_type> coroutine)
        : state_(State::Coroutine), coroutine_(coroutine) {}

    State state_;
    union {
        std::coroutine_handle<promise_type> coroutine_;
        Value value_;
        Deferred deferred_;
    };
};

}  // namespace torvale
