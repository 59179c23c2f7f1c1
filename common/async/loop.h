#pragma once

#include <atomic>
#include <chrono>
#include <coroutine>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "async/task.h"
#include "base/clock.h"

namespace torvale {

class Fd;
class Runtime;
class Sleep;

// A coroutine that waits, as a member of at most one list. Awaiters derive from it and so lie in
// the waiting coroutine's frame: when that is destroyed, the waiter takes itself off its list.
class Waiter {
  public:
    Waiter() = default;
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;
    ~Waiter() { unlink(); }

    bool is_linked() const { return next_ != this; }
    Waiter* next() const { return next_; }
    Waiter* previous() const { return previous_; }

    void unlink() {
        previous_->next_ = next_;
        next_->previous_ = previous_;
        previous_ = next_ = this;
    }

    void link_before(Waiter& other) {
        unlink();
        previous_ = other.previous_;
        next_ = &other;
        previous_->next_ = this;
        other.previous_ = this;
    }

    std::coroutine_handle<> coroutine;

  private:
    Waiter* previous_ = this;
    Waiter* next_ = this;
};

// One thread's event loop: descriptors, timers, and the coroutines that are ready to go on. A task
// stays on the loop where it runs, so that tasks of one loop share plain members without locks. A
// loop must outlive its descriptors and every loop that may still post to it.
class Loop {
  public:
    using Function = std::move_only_function<void()>;

    // In virtual time nothing ever waits: when all tasks sleep, the clock jumps to the first timer.
    enum class Time : uint8_t { Real, Virtual };

    explicit Loop(Time time = Time::Real);
    ~Loop();

    static Loop& here();
    bool is_here() const { return current_ == this; }
    bool has_ended() const { return ended_; }

    // Runs until `stop`, then destroys the tasks that are left, the youngest first: it may point
    // into older ones. Where the thread belongs to another loop, such as that of a window system,
    // `host` runs that one and lets it call `turn`.
    using Host = std::function<void(Loop&)>;
    void run(const Host& host = nullptr);

    // For a host: does what there is to do and never waits. Returns when to call again at the
    // latest, or nothing once the loop has stopped: then the host must return. Until then it also
    // calls when `descriptor` is readable, and after any code that may have woken a task.
    std::optional<Clock::time_point> turn();
    int descriptor() const { return epoll_; }

    // From any thread. False: the loop has ended and `function` is dropped.
    bool post(Function function);

    // From any thread. On the loop itself, nothing else runs from then on.
    void stop();

    // Resumes a waiting coroutine from the top of the loop, never at once. That rule makes dropping
    // a task safe: nobody resumes a coroutine while another one of its own kin is running.
    void wake(Waiter& waiter) { waiter.link_before(ready_); }

    // Destroys the coroutine together with the loop's other tasks when `run` ends.
    void own(Waiter& root) { root.link_before(roots_); }

    // Tells how long a single step has held the loop, when longer than `limit`, and the address of
    // its code inside the program file.
    using StallReport = std::function<void(Clock::duration held, uintptr_t code)>;
    void report_stalls(Clock::duration limit, StallReport report);

    Runtime& runtime() const;

  private:
    friend class Fd;
    friend class OutsideWork;
    friend class Runtime;
    friend class Sleep;

    void run_ready();
    void fire_timers();
    Clock::duration longest_wait() const;
    void wait_for_events(Clock::duration longest);
    void run_posted();
    void end();
    bool is_busy() const { return ready_.is_linked() || has_posts_; }

    static inline thread_local Loop* current_ = nullptr;

    const int epoll_;
    const int wake_up_;
    const bool virtual_;
    VirtualTime time_{};

    Waiter ready_;
    Waiter roots_;
    std::multimap<Clock::time_point, Sleep*> timers_;

    // A duplicate of a closed descriptor, as a child process has before its exec, is still watched:
    // events tell by `times` whom they mean.
    struct Watched {
        Fd* fd = nullptr;
        uint32_t times = 0;
    };
    std::vector<Watched> watched_;  // by descriptor
    size_t descriptors_ = 0;
    size_t outside_work_ = 0;
    Runtime* runtime_ = nullptr;

    Clock::duration stall_limit_ = Clock::duration::max();
    StallReport report_stall_;

    std::mutex mutex_;  // guards `posted_` and the change of `ended_`
    std::vector<Function> posted_;
    std::atomic<bool> ended_ = false;
    bool stopped_ = false;
    bool has_posts_ = false;
};

// Held while a task waits for an answer from another thread, so that virtual time stands still.
class OutsideWork {
  public:
    OutsideWork() : loop_(Loop::here()) { ++loop_.outside_work_; }
    OutsideWork(const OutsideWork&) = delete;
    ~OutsideWork() { --loop_.outside_work_; }

  private:
    Loop& loop_;
};

class Sleep : public Waiter {
  public:
    explicit Sleep(Clock::duration length);
    ~Sleep();

    bool await_ready() { return false; }
    void await_suspend(std::coroutine_handle<> sleeper);
    void await_resume() {}

  private:
    friend class Loop;

    Clock::duration length_;
    std::multimap<Clock::time_point, Sleep*>::iterator timer_;
    bool is_set_ = false;
};

inline Task<> sleep(Clock::duration length) {
    co_await Sleep(length);
}

// Lets others run. A loop over data that is always ready needs it every few dozen rounds.
struct Yield : Waiter {
    bool await_ready() { return false; }
    void await_suspend(std::coroutine_handle<> waiting) {
        coroutine = waiting;
        Loop::here().wake(*this);
    }
    void await_resume() {}
};

// Waits for `open`, which may come before or after.
struct Gate : Waiter {
    bool is_open = false;

    void open() {
        is_open = true;
        if (coroutine) Loop::here().wake(*this);
    }

    bool await_ready() { return is_open; }
    void await_suspend(std::coroutine_handle<> waiting) { coroutine = waiting; }
    void await_resume() {}
};

}  // namespace torvale
