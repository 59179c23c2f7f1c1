#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <utility>

#include "async/loop.h"
#include "async/task.h"

namespace torvale {

// Happens once, and wakes whoever waits for it on whichever loop. Usable from any thread; it must
// outlive those who wait.
class Event {
  public:
    class Wait;

    bool is_set() const { return set_.load(std::memory_order_acquire); }
    void set();
    Wait wait();

  private:
    struct Waiting {
        Loop* loop;
        Wait* wait;  // null once the waiter has gone; touched on its loop only
        std::list<std::shared_ptr<Waiting>>::iterator place;
    };

    std::mutex mutex_;
    std::atomic<bool> set_ = false;
    std::list<std::shared_ptr<Waiting>> waiting_;
};

class Event::Wait : public Waiter {
  public:
    explicit Wait(Event& event) : event_(event) {}
    ~Wait();
    bool await_ready() { return event_.is_set(); }
    bool await_suspend(std::coroutine_handle<> waiting);
    void await_resume() {}

  private:
    Event& event_;
    std::shared_ptr<Waiting> waiting_;
};

inline Event::Wait Event::wait() {
    return Wait(*this);
}

// Tells tasks to stop. Copies are the same token; a child is cancelled with its parent, and can be
// cancelled alone. Usable from any thread.
class Token {
  public:
    Token() : state_(std::make_shared<State>()) {}

    void cancel() const { cancel(*state_); }
    bool is_cancelled() const { return state_->cancelled.is_set(); }
    Task<> wait() const { return wait(state_); }
    Token child() const;

  private:
    struct State : std::enable_shared_from_this<State> {
        ~State();

        Event cancelled;
        std::shared_ptr<State> parent;      // null: none
        std::list<State*>::iterator place;  // among the parent's children
        std::mutex mutex;                   // guards the children
        std::list<State*> children;
    };

    static void cancel(State& state);
    static Task<> wait(std::shared_ptr<State> state);  // the token itself may go meanwhile

    std::shared_ptr<State> state_;
};

}  // namespace torvale
