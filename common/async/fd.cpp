/*
 * Registers owned descriptors with the current thread's loop and takes them out again. Both sides
 * meet in the loop's watched_ table, indexed by descriptor number, through which wait_for_events
 * finds the object.
 */
#include "async/fd.h"

#include <sys/epoll.h>
#include <unistd.h>

#include <cassert>
#include <cerrno>
#include <system_error>

namespace torvale {

Fd::Readiness::Readiness(Readiness*& slot) : slot_(slot) {
    assert(!slot && "a second reader or writer waits on one descriptor");
}

Fd::Fd(int descriptor) : descriptor_(descriptor) {
    try {
        join_loop();
    } catch (...) {
        // The destructor doesn't run for an object whose constructor threw.
        close(descriptor_);
        throw;
    }
}

Fd::~Fd() {
    assert(!reader_ && !writer_);
    if (loop_) {
        assert(loop_->is_here() || loop_->has_ended());
        // The entry stays and keeps its count, so late events find no object or a different count.
        loop_->watched_[descriptor_].fd = nullptr;
        --loop_->descriptors_;
    }
    if (descriptor_ >= 0) close(descriptor_);
}

void Fd::join_loop() {
    assert(!loop_);
    Loop& here = Loop::here();
    drained_ = true;  // the loop tells at once when there is something
    full_ = false;
    if (here.watched_.size() <= size_t(descriptor_)) here.watched_.resize(descriptor_ + 1);
    Loop::Watched& watched = here.watched_[descriptor_];
    // The third registration of descriptor 7 gives 3 in the upper half and 7 in the lower; events
    // marked with 2 are then stale.
    const uint64_t mark = uint64_t(++watched.times) << 32 | uint32_t(descriptor_);
    epoll_event event{EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLPRI | EPOLLET, {.u64 = mark}};
    // Of a duplicate that had the same number, the system may still watch the file behind both.
    if (epoll_ctl(here.epoll_, EPOLL_CTL_ADD, descriptor_, &event) != 0 &&
        (errno != EEXIST || epoll_ctl(here.epoll_, EPOLL_CTL_MOD, descriptor_, &event) != 0))
        throw std::system_error(errno, std::generic_category(), "epoll_ctl");
    // Set only after the system has agreed, so a failure leaves the object without a loop.
    watched.fd = this;
    loop_ = &here;
    ++here.descriptors_;
}

void Fd::leave_loop() {
    assert(loop_ && loop_->is_here() && !reader_ && !writer_);
    epoll_ctl(loop_->epoll_, EPOLL_CTL_DEL, descriptor_, nullptr);
    loop_->watched_[descriptor_].fd = nullptr;
    --loop_->descriptors_;
    loop_ = nullptr;
}

int Fd::release() {
    leave_loop();
    // With -1 the destructor closes nothing.
    return std::exchange(descriptor_, -1);
}

}  // namespace torvale
