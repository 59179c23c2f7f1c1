#pragma once

#include "regex/time_limit.h"

namespace torvale {

// Strangers may write thousands of patterns for one text, each of which takes its time. For as long
// as one of these lives, all searches of the thread have a tenth of a second together; after that,
// those that try everything find nothing. Inside another one it changes nothing. Don't wait
// meanwhile: others run on the thread then.
class SharedTime {
  public:
    SharedTime() : outer_(current_) {
        if (!outer_) current_ = this;
    }
    SharedTime(const SharedTime&) = delete;
    ~SharedTime() { current_ = outer_; }

    static bool is_over() { return current_ && current_->limit_.is_over(); }

  private:
    static inline thread_local constinit SharedTime* current_ = nullptr;

    TimeLimit limit_{std::chrono::milliseconds(100)};
    SharedTime* const outer_;
};

}  // namespace torvale
