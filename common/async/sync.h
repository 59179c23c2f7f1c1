#pragma once

#include <cassert>
#include <coroutine>
#include <cstddef>
#include <deque>
#include <optional>
#include <utility>

#include "async/loop.h"
#include "async/task.h"

namespace torvale {

// Coroutines of one loop that wait for something to change, first come first served. It must
// outlive those who wait.
class WaitList {
  public:
    class Wait : public Waiter {
      public:
        explicit Wait(WaitList& list) : list_(list) {}
        // A waiter that was woken and then dropped passes the call on.
        ~Wait() {
            if (woken_ && !resumed_) list_.wake_one();
        }
        bool await_ready() { return false; }
        void await_suspend(std::coroutine_handle<> waiting) {
            coroutine = waiting;
            link_before(list_.end_);
        }
        void await_resume() { resumed_ = true; }

      private:
        friend class WaitList;

        WaitList& list_;
        bool woken_ = false;
        bool resumed_ = false;
    };

    // Check the condition, then await this in the same turn; check again when it returns.
    Wait wait() { return Wait(*this); }

    void wake_one() {
        if (end_.is_linked()) wake(*end_.next());
    }
    void wake_all() {
        while (end_.is_linked())
            wake(*end_.next());
    }
    bool is_empty() const { return !end_.is_linked(); }

  private:
    void wake(Waiter& waiter) {
        static_cast<Wait&>(waiter).woken_ = true;
        Loop::here().wake(waiter);
    }

    Waiter end_;
};

// Keeps the coroutines of one loop apart for as long as one of them holds the lock, across its
// waits too. First come first served. `auto lock = co_await mutex.lock();`
class Mutex {
  public:
    class Lock {
      public:
        explicit Lock(Mutex& mutex) : mutex_(&mutex) {}
        Lock(Lock&& other) noexcept : mutex_(std::exchange(other.mutex_, nullptr)) {}
        Lock& operator=(Lock&& other) noexcept {
            std::swap(mutex_, other.mutex_);
            return *this;
        }
        ~Lock() {
            if (mutex_) mutex_->unlock();
        }

      private:
        Mutex* mutex_;
    };

    class Turn : public Waiter {
      public:
        explicit Turn(Mutex& mutex) : mutex_(mutex) {}
        ~Turn() {
            if (given_ && !taken_) mutex_.unlock();  // dropped between its turn and its resumption
        }
        bool await_ready() { return !std::exchange(mutex_.locked_, true); }
        void await_suspend(std::coroutine_handle<> waiting) {
            coroutine = waiting;
            link_before(mutex_.waiting_);
        }
        Lock await_resume() {
            taken_ = true;
            return Lock(mutex_);
        }

      private:
        friend class Mutex;

        Mutex& mutex_;
        bool given_ = false;
        bool taken_ = false;
    };

    Turn lock() { return Turn(*this); }

    std::optional<Lock> try_lock() {
        if (std::exchange(locked_, true)) return {};
        return Lock(*this);
    }

  private:
    void unlock() {
        if (!waiting_.is_linked()) {
            locked_ = false;
            return;
        }
        auto& next = static_cast<Turn&>(*waiting_.next());
        next.given_ = true;
        Loop::here().wake(next);
    }

    bool locked_ = false;
    Waiter waiting_;
};

// A bounded queue between coroutines of one loop.
template <class T>
class Channel {
  public:
    explicit Channel(size_t capacity) : capacity_(capacity) { assert(capacity > 0); }

    // Waits while the channel is full. False: it is closed and the item dropped.
    Task<bool> send(T item) {
        while (!closed_ && items_.size() >= capacity_)
            co_await room_.wait();
        co_return try_send(std::move(item));
    }

    bool try_send(T&& item) {
        if (closed_ || items_.size() >= capacity_) return false;
        items_.push_back(std::move(item));
        there_.wake_one();
        return true;
    }

    // Nothing once the channel is closed and empty. Dropping the call loses no item.
    Task<std::optional<T>> receive() {
        while (items_.empty() && !closed_)
            co_await there_.wait();
        co_return try_receive();
    }

    std::optional<T> try_receive() {
        if (items_.empty()) return {};
        std::optional<T> item = std::move(items_.front());
        items_.pop_front();
        room_.wake_one();
        return item;
    }

    // What was sent before still arrives.
    void close() {
        closed_ = true;
        there_.wake_all();
        room_.wake_all();
    }

    size_t size() const { return items_.size(); }

  private:
    const size_t capacity_;
    bool closed_ = false;
    std::deque<T> items_;
    WaitList there_;
    WaitList room_;
};

}  // namespace torvale
