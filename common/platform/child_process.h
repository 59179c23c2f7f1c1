#pragma once

#include <sys/types.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "async/fd.h"
#include "async/task.h"
#include "base/error.h"

namespace torvale {

// A program that this one started, without a shell. It has this one's environment, a given text as
// its standard input, and no standard output. One that still runs when the object goes is killed.
class ChildProcess {
  public:
    // The input has to fit a pipe: 64 KiB.
    static Result<std::unique_ptr<ChildProcess>> start(const std::string& path,
                                                       std::vector<std::string> arguments,
                                                       std::string_view input);
    ~ChildProcess();

    pid_t pid() const { return pid_; }
    void signal(int number);  // nothing once it has ended

    // Waits for the end and tells how it came: "exit code: 3", "signal: 9". One may wait at a time.
    Task<std::string> ended();

    Fd& errors() { return errors_; }  // its standard error, to read from

  private:
    ChildProcess(pid_t pid, int process, int errors)
        : pid_(pid), process_(process), errors_(errors) {}

    const pid_t pid_;
    std::string end_;  // empty while it runs
    Fd process_;
    Fd errors_;
};

}  // namespace torvale
