#pragma once

#include <utility>

#include "async/loop.h"
#include "base/error.h"

namespace torvale {

// An owned, non-blocking descriptor that a loop watches. Try the system call first; when it would
// block, say so with `mark_drained` or `mark_full` and wait. At most one reader and one writer may
// wait at a time.
class Fd {
  public:
    explicit Fd(int descriptor);  // throws std::system_error when the system can't watch it
    Fd(const Fd&) = delete;
    Fd& operator=(const Fd&) = delete;
    ~Fd();

    int get() const { return descriptor_; }

    class Readiness : public Waiter {
      public:
        explicit Readiness(Readiness*& slot);
        ~Readiness() {
            if (slot_ == this) slot_ = nullptr;
        }
        bool await_ready() { return false; }
        void await_suspend(std::coroutine_handle<> waiting) {
            coroutine = waiting;
            slot_ = this;
        }
        void await_resume() {}

      private:
        Readiness*& slot_;
    };

    Readiness readable() { return Readiness(reader_); }
    Readiness writable() { return Readiness(writer_); }

    // Edge-triggered: once drained or full, it stays so until the next event tells otherwise.
    bool is_drained() const { return drained_; }
    bool is_full() const { return full_; }
    void mark_drained() { drained_ = true; }
    void mark_full() { full_ = true; }

    // A read that brought less than was asked for left nothing behind. That doesn't hold for every
    // kind of socket, nor after a hang-up or urgent data.
    void mark_drained_after_short_read() { drained_ = !short_reads_lie_; }
    void distrust_short_reads() { short_reads_lie_ = true; }

    // Whether the loop has told of anything but bytes and room for them.
    bool may_have_failed() const { return short_reads_lie_; }

    // From one loop to another: leave here, join there. Nobody may be waiting.
    void leave_loop();
    void join_loop();
    bool has_loop() const { return loop_ && !loop_->has_ended(); }

    // Leaves the loop and gives the descriptor to whoever asks. This object may only be destroyed.
    int release();

  private:
    friend class Loop;

    int descriptor_;
    bool drained_ = false;
    bool full_ = false;
    bool short_reads_lie_ = false;
    Readiness* reader_ = nullptr;
    Readiness* writer_ = nullptr;
    Loop* loop_ = nullptr;
};

}  // namespace torvale
