/*
 * Keeps the threads behind the loops: pools that grow as functions are posted and shrink when
 * idle, and one thread for each worker loop. A posted function goes through the locked queue to
 * `work`, which runs it without the lock. The main loop runs on its caller's thread until
 * `run_until_ended` stops it; `stop_workers` then ends the others.
 */
#include "async/runtime.h"

#include <sched.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <system_error>

namespace torvale {

BlockingPool::~BlockingPool() {
    std::deque<Loop::Function> dropped;  // without the lock: what they own may post, too
    std::unique_lock lock(mutex_);
    stopping_ = true;
    dropped.swap(waiting_);
    changed_.notify_all();
    // The threads are detached, so this count stands in for joining them.
    changed_.wait(lock, [&] { return threads_ == 0; });
}

void BlockingPool::post(Loop::Function function) {
    std::lock_guard lock(mutex_);
    if (stopping_) return;
    waiting_.push_back(std::move(function));
    // Compares with the whole queue, since a woken thread counts as idle until it gets the lock:
    // with one idle and two waiting, another starts.
    if (idle_ >= waiting_.size() || threads_ == most_threads_) {
        changed_.notify_one();
        return;
    }
    try {
        std::thread([this] { work(); }).detach();
        ++threads_;
    } catch (const std::system_error&) {  // the system gives no more threads
        if (threads_ > 0) return;         // one of the others will do it
        waiting_.pop_back();
        throw;
    }
}

size_t BlockingPool::waiting() const {
    std::lock_guard lock(mutex_);
    return waiting_.size();
}

void BlockingPool::work() {
    std::unique_lock lock(mutex_);
    for (;;) {
        if (waiting_.empty()) {
            ++idle_;
            changed_.wait_for(lock, std::chrono::seconds(10),
                              [&] { return stopping_ || !waiting_.empty(); });
            --idle_;
            if (waiting_.empty()) break;
        }
        auto function = std::move(waiting_.front());
        waiting_.pop_front();
        lock.unlock();
        function();
        // Destroyed before locking again: what it owns may post here, which takes the same mutex.
        function = nullptr;
        lock.lock();
    }
    frame_pool.clear();
    // Under the lock, so that the destructor can't return before the notification is done.
    --threads_;
    changed_.notify_all();
}

Runtime::Runtime(size_t workers, Loop::Time time) : main_(time) {
    main_.runtime_ = this;
    for (size_t i = 0; i < workers; ++i) {
        Loop& loop = *workers_.emplace_back(std::make_unique<Loop>());
        loop.runtime_ = this;
        threads_.emplace_back([&loop] { loop.run(); });
    }
}

Runtime::~Runtime() {
    stop_workers();
}

RootTask Runtime::run_until_ended(detail::Branch* branch, Loop* loop) {
    branch->start();
    // A branch that ended inside `start` would never resume the awaiter.
    if (!branch->coroutine.done()) co_await detail::NextOf{*branch, *branch};
    loop->stop();
}

void Runtime::stop_workers() {
    for (auto& loop : workers_)
        loop->stop();
    for (auto& thread : threads_)
        thread.join();
    threads_.clear();
}

Loop& Runtime::next_worker() {
    if (workers_.empty()) return main_;
    return *workers_[next_++ % workers_.size()];
}

size_t Runtime::default_workers() {
    if (const char* set = std::getenv("TORVALE_WORKERS")) {
        char* end = nullptr;
        const unsigned long count = std::strtoul(set, &end, 10);
        // Zero is valid and leaves everything to the main loop; 5000 becomes 1024, and `8x` is
        // ignored.
        if (end != set && *end == 0) return std::min(count, 1024ul);
    }
    cpu_set_t set;
    if (sched_getaffinity(0, sizeof set, &set) == 0 && CPU_COUNT(&set) > 0) return CPU_COUNT(&set);
    return std::max(1u, std::thread::hardware_concurrency());
}

void work_in_parallel(size_t count, const std::function<void(size_t)>& work) {
    constexpr size_t kMostThreads = 4;
    std::atomic<size_t> next = 0;
    const auto run = [&] {
        for (size_t i = next++; i < count; i = next++)
            work(i);
    };
    std::vector<std::jthread> helpers;
    // The caller works too: a count of 3 starts two helpers, 10 starts three. They join before
    // `next` goes.
    for (size_t i = 1; i < std::min(count, kMostThreads); ++i)
        helpers.emplace_back(run);
    run();
}

}  // namespace torvale
