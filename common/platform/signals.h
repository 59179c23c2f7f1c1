#pragma once

#include <initializer_list>

#include "async/fd.h"
#include "async/task.h"

namespace torvale {

// Signals as events of a loop. Block them before the first thread starts, so that all threads
// inherit it and only this object gets them.
class Signals {
  public:
    static void block(std::initializer_list<int> signals);

    explicit Signals(std::initializer_list<int> signals);

    Task<int> next();

  private:
    Fd fd_;
};

}  // namespace torvale
