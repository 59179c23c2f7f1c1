#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "async/sync.h"
#include "async/task.h"
#include "async/task_slot.h"

namespace torvale {

// Work that several coroutines may want at the same time: it's done once, and all of them get its
// result. It goes on when they are dropped; this object must outlive them.
template <class T>
class SharedRun {
  public:
    // `start` makes the task, if none is running.
    template <class Start>
    Task<T> join(Start start) {
        std::shared_ptr<Run> run = current_;
        if (!run) {
            run = current_ = std::make_shared<Run>();
            slot_.start(carry_out(this, run, start()));
        }
        while (!run->result)
            co_await run->ended.wait();
        co_return *run->result;
    }

    bool is_running() const { return current_ != nullptr; }

  private:
    struct Run {
        std::optional<T> result;
        WaitList ended;
    };

    static Task<> carry_out(SharedRun* self, std::shared_ptr<Run> run, Task<T> task) {
        T result = co_await std::move(task);
        self->current_.reset();
        run->result = std::move(result);
        run->ended.wake_all();
    }

    std::shared_ptr<Run> current_;
    TaskSlot slot_;
};

}  // namespace torvale
