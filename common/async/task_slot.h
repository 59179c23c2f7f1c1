#pragma once

#include <memory>

#include "async/race.h"
#include "async/task.h"

namespace torvale {

// A place for one task that nobody awaits. Starting another, or destroying the place, drops it
// where it stands, before anything else runs: what was overtaken never speaks again. The task
// itself must not do that.
class TaskSlot {
  public:
    void start(Task<> task);  // which runs up to its first wait at once
    void drop() { running_.reset(); }

  private:
    std::unique_ptr<detail::Branch> running_;
};

}  // namespace torvale
