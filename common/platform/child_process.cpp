#include "platform/child_process.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "platform/owned_fd.h"

extern "C" {  // which the header itself forgets
#include <sys/pidfd.h>
}

namespace torvale {
namespace {

struct Pipe {
    OwnedFd out, in;
};

Result<Pipe> open_pipe() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return fail_errno(errno);
    return Pipe{OwnedFd(ends[0]), OwnedFd(ends[1])};
}

// How the child differs from this process.
struct Differences {
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;

    Differences(int input, int errors) {
        posix_spawn_file_actions_init(&files);
        posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
        posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
        posix_spawn_file_actions_adddup2(&files, errors, STDERR_FILENO);
        posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);

        posix_spawnattr_init(&attributes);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes, &signals);
        sigaddset(&signals, SIGPIPE);
        posix_spawnattr_setsigdefault(&attributes, &signals);
    }
    Differences(const Differences&) = delete;
    ~Differences() {
        posix_spawn_file_actions_destroy(&files);
        posix_spawnattr_destroy(&attributes);
    }
};

}  // namespace

Result<std::unique_ptr<ChildProcess>> ChildProcess::start(const std::string& path,
                                                          std::vector<std::string> arguments,
                                                          std::string_view input) {
    Pipe to_child = TRY(open_pipe()), errors = TRY(open_pipe());
    // Written before there is a child, it can neither wait for one nor break with it.
    fcntl(to_child.in.get(), F_SETFL, O_NONBLOCK);
    if (write(to_child.in.get(), input.data(), input.size()) != ssize_t(input.size()))
        return fail_errno(errno);
    fcntl(errors.out.get(), F_SETFL, O_NONBLOCK);

    std::vector<char*> argv{const_cast<char*>(path.c_str())};
    for (std::string& argument : arguments)
        argv.push_back(argument.data());
    argv.push_back(nullptr);
    const Differences differences(to_child.out.get(), errors.in.get());
    pid_t pid = 0;
    if (const int code = posix_spawn(&pid, path.c_str(), &differences.files,
                                     &differences.attributes, argv.data(), environ))
        return fail(Error::from_errno(code).while_doing("start " + path));
    const int process = pidfd_open(pid, PIDFD_NONBLOCK);
    if (process < 0) {
        const int code = errno;
        kill(pid, SIGKILL);
        waitpid(pid, nullptr, 0);
        return fail_errno(code);
    }
    return std::unique_ptr<ChildProcess>(new ChildProcess(pid, process, errors.out.release()));
}

ChildProcess::~ChildProcess() {
    if (!end_.empty()) return;
    signal(SIGKILL);
    waitpid(pid_, nullptr, 0);
}

void ChildProcess::signal(int number) {
    if (end_.empty()) pidfd_send_signal(process_.get(), number, nullptr, 0);
}

Task<std::string> ChildProcess::ended() {
    while (end_.empty()) {
        siginfo_t info{};
        if (waitid(P_PIDFD, id_t(process_.get()), &info, WEXITED | WNOHANG) != 0 && errno != EAGAIN)
            end_ = "unknown end";
        else if (info.si_pid != 0)
            end_ = fmt::format("{}: {}", info.si_code == CLD_EXITED ? "exit code" : "signal",
                               info.si_status);
        else
            co_await process_.readable();
    }
    co_return end_;
}

}  // namespace torvale
