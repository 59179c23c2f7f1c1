/*
 * Starts tasks on a loop and counts them in the trackers of their levels. A spawned task first
 * takes a place in each level, then moves with those places into a root coroutine, which awaits it
 * and reports what it throws. The places are given back when that coroutine's parameters die. Once
 * a level is closed, giving back its last place sets the event that close_and_wait awaits.
 */
#include "async/task_scope.h"

#include <cassert>
#include <exception>
#include <string>

#include "async/race.h"
#include "async/root_task.h"
#include "base/fault.h"

namespace torvale {
namespace {

// One task's place in all levels above it.
class Places {
  public:
    Places() = default;
    // A moved vector is left empty, so the old holder gives nothing back.
    Places(Places&&) = default;
    ~Places() {
        for (auto& level : levels_)
            level->remove();
    }

    bool take(const std::vector<std::shared_ptr<TaskTracker>>& levels) {
        // Room comes first: push_back must not throw after add has counted, or that count would
        // never be given back.
        levels_.reserve(levels.size());
        for (const auto& level : levels) {
            // On failure levels_ holds just the levels already counted, and the destructor takes
            // back exactly those.
            if (!level->add()) return false;
            levels_.push_back(level);
        }
        return true;
    }

  private:
    std::vector<std::shared_ptr<TaskTracker>> levels_;
};

// The task is gone before its places are given back: parameters die in reverse order.
RootTask run(Places, Task<> task) {
    try {
        co_await std::move(task);
    } catch (const std::exception& e) {
        report_fault(std::string("a task failed: ") + e.what());
    } catch (...) {
        report_fault("a task failed");
    }
}

Task<> until_cancelled(Token token, Task<> task) {
    (void)co_await race(token.wait(), std::move(task));
}

}  // namespace

bool TaskTracker::add() {
    long count = count_;
    // Zero is final. A plain increment could revive a level whose waiters have already been told
    // it is empty.
    while (count && !count_.compare_exchange_weak(count, count + 1)) {
    }
    return count != 0;
}

void TaskTracker::remove() {
    if (--count_ == 0) drained_.set();
}

Task<> TaskTracker::close_and_wait() {
    // The exchange lets one caller through, so the level's own count is given up once. With two
    // tasks running it goes from 3 to 2, and the event waits for both.
    if (!closed_.exchange(true)) remove();
    co_await drained_.wait();
}

TaskScope TaskScope::on(Loop& loop) const {
    TaskScope scope = *this;
    scope.loop_ = &loop;
    return scope;
}

TaskScope TaskScope::with_token(Token token) const {
    TaskScope scope = *this;
    scope.token_ = std::move(token);
    return scope;
}

std::pair<TaskScope, std::shared_ptr<TaskTracker>> TaskScope::nested(Token token) const {
    auto tracker = std::make_shared<TaskTracker>();
    TaskScope scope = with_token(std::move(token));
    scope.levels_.push_back(tracker);
    return {std::move(scope), std::move(tracker)};
}

bool TaskScope::spawn(Task<> task) const {
    Places places;
    return places.take(levels_) && loop_->post(run(std::move(places), std::move(task)));
}

bool TaskScope::spawn_until_cancelled(Task<> task) const {
    return spawn(until_cancelled(token_, std::move(task)));
}

bool TaskScope::start_until_cancelled(Task<> task) const {
    assert(loop_->is_here());
    Places places;
    if (!places.take(levels_)) return false;
    run(std::move(places), until_cancelled(token_, std::move(task)))();
    return true;
}

// The unnamed pointer lives in the coroutine frame and, being the first parameter, dies after the
// task.
Task<> holding(std::shared_ptr<const void>, Task<> task) {
    co_await std::move(task);
}

}  // namespace torvale
