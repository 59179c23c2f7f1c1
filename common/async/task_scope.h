#pragma once

#include <atomic>
#include <memory>
#include <utility>
#include <vector>

#include "async/event.h"
#include "async/loop.h"
#include "async/task.h"

namespace torvale {

// Counts the tasks of one level of the program, so that its owner can wait for them. Once closed
// and empty, the level is over and takes no new ones.
class TaskTracker {
  public:
    Task<> close_and_wait();  // may be called again, say after a timeout

    // What a task of the level holds while it lives. `add` fails when the level is over.
    bool add();
    void remove();

    size_t size() const { return size_t(count_ - !closed_); }

  private:
    std::atomic<long> count_ = 1;  // the open level itself counts
    std::atomic<bool> closed_ = false;
    Event drained_;
};

// A task of an object that has to live as long.
Task<> holding(std::shared_ptr<const void> object, Task<> task);

// Where tasks are started: the loop they run on, the token that tells them to stop, and the levels
// that wait for them. To take a level down, cancel its token and wait for its tracker, never from
// one of its own tasks. A scope is a value; copy it freely.
class TaskScope {
  public:
    TaskScope(Loop& loop, std::shared_ptr<TaskTracker> tracker, Token token)
        : loop_(&loop), levels_{std::move(tracker)}, token_(std::move(token)) {}

    const Token& token() const { return token_; }
    Loop& loop() const { return *loop_; }
    size_t all_tasks() const { return levels_.front()->size(); }  // of the outermost level

    TaskScope on(Loop& loop) const;
    TaskScope with_token(Token token) const;

    // One level deeper. Whoever waits for an outer level waits for this one too.
    std::pair<TaskScope, std::shared_ptr<TaskTracker>> nested(Token token) const;

    // Runs the task to its own end; it watches the token itself. From any thread. False: the level
    // or its loop is over and the task is dropped.
    bool spawn(Task<> task) const;

    // Drops the task at its next suspension once the token is cancelled.
    bool spawn_until_cancelled(Task<> task) const;

    // The same from the scope's own loop, where the task runs up to its first wait at once.
    bool start_until_cancelled(Task<> task) const;

  private:
    Loop* loop_;
    std::vector<std::shared_ptr<TaskTracker>> levels_;
    Token token_;
};

}  // namespace torvale
