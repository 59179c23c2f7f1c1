#pragma once

#include <cstdint>

#include "async/fd.h"
#include "async/task.h"
#include "base/error.h"

namespace torvale {

// Moves bytes between sockets inside the kernel. It lies empty between two bursts, so an idle
// connection needs none: take one from the thread's store for as long as bytes are in it.
class SplicePipe {
  public:
    static SplicePipe take();  // unusable when the process is out of descriptors
    SplicePipe(const SplicePipe&) = delete;
    ~SplicePipe();

    explicit operator bool() const { return read_end_ >= 0; }

    // What the socket has, up to the pipe's size; 0 at its end. Fails with EAGAIN when there is
    // nothing now.
    Result<size_t> fill_from(int socket);

    // Waits until the socket has taken everything.
    Task<Result<>> empty_into(Fd* socket);

  private:
    SplicePipe(int read_end, int write_end) : read_end_(read_end), write_end_(write_end) {}

    int read_end_;
    int write_end_;
    size_t held_ = 0;
};

}  // namespace torvale
