/*
 * Runs coroutines on one thread, in rounds: posted functions, ready waiters, due timers, then a
 * wait in epoll that lasts no longer than the next timer allows. Timers and events only queue
 * their waiters, which run_ready resumes in the next round. Other threads come in through post
 * alone, guarded by the mutex; the remaining state belongs to the loop's thread. When the loop
 * ends, it refuses further posts and destroys the tasks it still has.
 */
#include "async/loop.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <system_error>
#include <utility>

#include "async/fd.h"

extern "C" const char __executable_start;  // from the linker

namespace torvale {
namespace {

using RealClock = std::chrono::steady_clock;

// After so long a turn the loop looks for events again, however much is ready.
constexpr auto kTurn = std::chrono::milliseconds(1);

int checked(int descriptor) {
    if (descriptor < 0) throw std::system_error(errno, std::generic_category(), "event loop");
    return descriptor;
}

// The first word of a coroutine frame is the address of its resume function. Less the address of
// the program's start, it is the same wherever the program was loaded.
uintptr_t code_of(std::coroutine_handle<> coroutine) {
    const auto resume = *static_cast<const uintptr_t*>(coroutine.address());
    return resume - reinterpret_cast<uintptr_t>(&__executable_start);
}

}  // namespace

Loop::Loop(Time time)
    : epoll_(checked(epoll_create1(EPOLL_CLOEXEC))),
      wake_up_(checked(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC))),
      virtual_(time == Time::Virtual) {
    if (virtual_) time_ = {RealClock::now(), std::chrono::system_clock::now()};
    epoll_event event{EPOLLIN | EPOLLET, {.u64 = uint64_t(wake_up_)}};
    checked(epoll_ctl(epoll_, EPOLL_CTL_ADD, wake_up_, &event));
}

Loop::~Loop() {
    // Also covers a loop that was never run; after run it finds nothing more to drop.
    end();
    close(epoll_);
    close(wake_up_);
}

Loop& Loop::here() {
    assert(current_ && "no loop runs on this thread");
    return *current_;
}

Runtime& Loop::runtime() const {
    assert(runtime_ && "this loop belongs to no runtime");
    return *runtime_;
}

bool Loop::post(Function function) {
    std::lock_guard lock(mutex_);
    if (ended_) return false;
    posted_.push_back(std::move(function));
    // Only the first post needs to wake the loop, as run_posted takes them all at once.
    if (posted_.size() == 1) {
        if (is_here())
            has_posts_ = true;
        else
            eventfd_write(wake_up_, 1);
    }
    return true;
}

void Loop::stop() {
    if (is_here())
        stopped_ = true;
    else
        post([this] { stopped_ = true; });
}

void Loop::report_stalls(Clock::duration limit, StallReport report) {
    stall_limit_ = limit;
    report_stall_ = std::move(report);
}

void Loop::run(const Host& host) {
    assert(!current_ && "a loop already runs on this thread");
    current_ = this;
    const VirtualTime* outer = Clock::replaced_by;
    if (virtual_) Clock::replaced_by = &time_;
    if (host) {
        assert(!virtual_ && "a host has a clock of its own");
        host(*this);
        assert(stopped_ && "the host left before the loop had stopped");
    }
    while (!stopped_) {
        run_posted();
        run_ready();
        if (stopped_) break;
        fire_timers();
        wait_for_events(longest_wait());
    }
    end();
    Clock::replaced_by = outer;
    current_ = nullptr;
}

// Does one round without blocking, for a host with its own loop, and tells when to call again: now
// if something is ready, at the first timer, or at no set time; nothing once stopped.
std::optional<Clock::time_point> Loop::turn() {
    assert(is_here());
    run_posted();
    run_ready();
    if (stopped_) return std::nullopt;
    fire_timers();
    wait_for_events({});
    if (is_busy()) return Clock::now();
    return timers_.empty() ? Clock::time_point::max() : timers_.begin()->first;
}

void Loop::run_ready() {
    if (!ready_.is_linked()) return;
    auto now = RealClock::now();
    const auto end = now + kTurn;
    while (ready_.is_linked() && now < end && !stopped_) {
        Waiter& next = *ready_.next();
        // Before resuming, as the coroutine may queue itself again or destroy this waiter.
        next.unlink();
        // Read now, since the frame may be gone after the turn.
        const uintptr_t code = report_stall_ ? code_of(next.coroutine) : 0;
        next.coroutine.resume();
        // One reading ends this turn and begins the next.
        const auto before = std::exchange(now, RealClock::now());
        if (now - before > stall_limit_) report_stall_(now - before, code);
    }
}

void Loop::fire_timers() {
    if (timers_.empty()) return;
    const auto now = Clock::now();
    while (!timers_.empty() && timers_.begin()->first <= now) {
        Sleep* sleeper = timers_.begin()->second;
        timers_.erase(timers_.begin());
        // Its place among the timers is gone, so ~Sleep must not erase it again.
        sleeper->is_set_ = false;
        wake(*sleeper);
    }
}

Clock::duration Loop::longest_wait() const {
    constexpr Clock::duration kLongest = std::chrono::hours(1);
    if (is_busy()) return {};
    if (timers_.empty()) return kLongest;
    // An overdue timer gives zero, and one three hours away gives one hour, after which the loop
    // simply looks again.
    if (!virtual_)
        return std::clamp(timers_.begin()->first - Clock::now(), Clock::duration::zero(), kLongest);
    // Virtual time stands still until the outside work reports back, so this is a real wait.
    if (outside_work_ > 0) return kLongest;
    // What was just sent over loopback needs a moment.
    return std::chrono::milliseconds(descriptors_ ? 1 : 0);
}

void Loop::wait_for_events(Clock::duration longest) {
    // 1.5 s become 1 s and 500,000,000 ns.
    const auto seconds = std::chrono::floor<std::chrono::seconds>(longest);
    const timespec timeout{seconds.count(), (longest - seconds).count()};

    // Only marks and queues: nothing is destroyed in here, so every pointer stays good.
    epoll_event events[256];
    const int count = epoll_pwait2(epoll_, events, 256, &timeout, nullptr);
    if (count < 0 && errno != EINTR) checked(count);
    for (int i = 0; i < count; ++i) {
        const auto descriptor = uint32_t(events[i].data.u64);
        if (descriptor == uint32_t(wake_up_)) {
            has_posts_ = true;  // edge-triggered: the counter need not be read
            continue;
        }
        const Watched& watched = watched_[descriptor];
        Fd* fd = watched.fd;
        // The event belongs to an earlier owner of the number.
        if (!fd || watched.times != events[i].data.u64 >> 32) continue;
        const uint32_t what = events[i].events;
        // Clears both marks whatever the event says; at worst one more system call finds that it
        // would block.
        fd->drained_ = fd->full_ = false;
        if (what & ~(EPOLLIN | EPOLLOUT)) fd->short_reads_lie_ = true;
        // An error or hang-up wakes reader and writer alike, so that each meets it in its own
        // system call. The slot is emptied first, for the next wait.
        if ((what & ~EPOLLOUT) && fd->reader_) wake(*std::exchange(fd->reader_, nullptr));
        if ((what & ~(EPOLLIN | EPOLLPRI)) && fd->writer_)
            wake(*std::exchange(fd->writer_, nullptr));
    }

    // Jumps to the first timer only when nothing else could happen first: with a sleep of 2 h
    // alone, both clocks move on 2 h at once and the next round fires it.
    if (virtual_ && count == 0 && !is_busy() && outside_work_ == 0 && !timers_.empty()) {
        const auto step = std::max(timers_.begin()->first - time_.steady, Clock::duration::zero());
        time_.steady += step;
        time_.wall += step;
    }
}

void Loop::run_posted() {
    if (!std::exchange(has_posts_, false)) return;
    std::vector<Function> functions;
    {
        std::lock_guard lock(mutex_);
        // Run outside the lock, so that a function may post another, which waits for the next
        // round.
        functions.swap(posted_);
    }
    for (auto& function : functions) {
        if (stopped_) break;
        function();
    }
}

void Loop::end() {
    // Destructors such as ~Sleep ask for Loop::here(), even when the loop ends outside of run.
    Loop* outer = std::exchange(current_, this);
    std::vector<Function> dropped;
    {
        std::lock_guard lock(mutex_);
        ended_ = true;
        dropped.swap(posted_);
    }
    // Outside the lock, since what the functions hold may call post when destroyed.
    dropped.clear();
    // From the back, so later tasks go first; looked up anew each time, as one destruction may
    // take others along.
    while (roots_.is_linked())
        roots_.previous()->coroutine.destroy();
    // Comes after the tasks, whose frames may have gone back to the pool.
    frame_pool.clear();
    current_ = outer;
}

Sleep::Sleep(Clock::duration length)
    : length_(std::min<Clock::duration>(length, std::chrono::years(100))) {}

Sleep::~Sleep() {
    if (is_set_) Loop::here().timers_.erase(timer_);
}

void Sleep::await_suspend(std::coroutine_handle<> sleeper) {
    coroutine = sleeper;
    timer_ = Loop::here().timers_.emplace(Clock::now() + length_, this);
    is_set_ = true;
}

}  // namespace torvale
