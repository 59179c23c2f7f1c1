#pragma once

#include <cstddef>
#include <deque>
#include <memory>
#include <string>
#include <utility>

#include "async/sync.h"
#include "async/task.h"
#include "async/task_scope.h"

namespace torvale {

// Lets programs take turns to begin connections, so that one which opens thousands holds up nobody
// else. Only so many begin in one round of the loop, which therefore stays short for all others.
class Turns : public std::enable_shared_from_this<Turns> {
  public:
    explicit Turns(TaskScope scope) : scope_(std::move(scope)) {}

    // True: few begin just now, and this one may. False: it has to wait for its program's turn.
    Task<bool> is_free();
    Task<> wait_for(std::string program);

    // Whether so many wait, or did since all had their turn, that it is worth finding out whose
    // program each one is.
    bool is_crowded() const { return is_crowded_; }

  private:
    struct Line {
        std::string program;
        std::shared_ptr<WaitList> waiting;
    };

    static Task<> call_out(std::shared_ptr<Turns> turns);

    const TaskScope scope_;
    size_t begun_ = 0;  // in this round, without waiting
    size_t waiting_ = 0;
    std::deque<Line> lines_;  // the next one to be called first
    bool is_calling_ = false;
    bool is_crowded_ = false;
};

}  // namespace torvale
