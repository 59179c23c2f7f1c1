#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "async/fd.h"
#include "async/task.h"
#include "base/error.h"
#include "platform/owned_fd.h"

namespace torvale {

// A program that this one started, without a shell. It has this one's environment, a given text as
// its standard input, and no standard output. One that still runs when the object goes is killed.
class ChildProcess {
  public:
    // Whether the child is killed when the thread that has started it ends. That holds also when
    // this whole program is killed, which leaves no time for anything else.
    enum class Bond : uint8_t { None, ToThread };

    // The input has to fit a pipe: 64 KiB.
    static Result<std::unique_ptr<ChildProcess>> start(const std::string& path,
                                                       std::vector<std::string> arguments,
                                                       std::string_view input,
                                                       Bond bond = Bond::None);

    // One that isn't to have anything of this program but a socket, its standard input: not even
    // the environment. Bound to the thread.
    static Result<std::unique_ptr<ChildProcess>> start_apart(const std::string& path,
                                                             std::vector<std::string> arguments,
                                                             OwnedFd socket);

    // One that nobody listens to, so that it may say any amount, also when this program has ended.
    static Result<std::unique_ptr<ChildProcess>> start_unheard(const std::string& path,
                                                               std::vector<std::string> arguments);
    ~ChildProcess();

    pid_t pid() const { return pid_; }
    void signal(int number);  // nothing once it has ended

    // Waits for the end and tells how it came: "exit code: 3", "signal: 9". One may wait at a time.
    Task<std::string> ended();

    // The same, and hands on what it writes to its standard error until then. Children of its own
    // may hold that open for longer.
    Task<std::string> heard_out(std::function<void(std::string_view)> hear);

    std::optional<int> exit_code() const { return exit_code_; }  // absent: a signal ended it

  private:
    static Result<std::unique_ptr<ChildProcess>> launch(const std::string& path,
                                                        std::vector<std::string> arguments,
                                                        OwnedFd input, char* const* environment,
                                                        Bond bond, bool is_heard = true);
    ChildProcess(pid_t pid, int process, int errors)
        : pid_(pid), process_(process), errors_(errors) {}
    Task<> read_errors(const std::function<void(std::string_view)>* hear);

    const pid_t pid_;
    std::string end_;  // empty while it runs
    std::optional<int> exit_code_;
    Fd process_;
    Fd errors_;
};

}  // namespace torvale
