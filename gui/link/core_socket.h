#pragma once

#include <sys/types.h>

#include <memory>
#include <string>

#include "async/fd.h"
#include "async/task.h"
#include "base/error.h"

namespace torvale {

// A stream to a core that has proved itself.
struct CoreLink {
    std::unique_ptr<Fd> socket;
    pid_t pid = 0;  // of the process at its other end, from the system
};

// Where the GUI waits for a core that it has started: a socket in a folder of this user alone. It
// is there for just that long, so that nobody can connect while a core runs.
class CoreSocket {
  public:
    // The address is one of the GUI's own: see ipc/endpoint.h.
    static Result<CoreSocket> listen(const std::string& address);

    CoreSocket(CoreSocket&&) = default;
    ~CoreSocket();

    // The first client that proves that it knows the session token. Others are sent away; whether
    // silent or wrong, they don't hold up the right one.
    Task<Result<CoreLink>> accept(std::string token);

  private:
    CoreSocket(std::string path, std::unique_ptr<Fd> fd)
        : path_(std::move(path)), fd_(std::move(fd)) {}

    std::string path_;
    std::unique_ptr<Fd> fd_;
};

}  // namespace torvale
