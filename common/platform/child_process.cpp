#include "platform/child_process.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <csignal>

#include "async/fd_io.h"
#include "async/race.h"

extern "C" {  // which the header itself forgets
#include <sys/pidfd.h>
}

namespace torvale {
namespace {

constexpr auto kLastWordsLimit = std::chrono::milliseconds(100);

struct Pipe {
    OwnedFd out, in;
};

Result<Pipe> open_pipe() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return fail_errno(errno);
    return Pipe{OwnedFd(ends[0]), OwnedFd(ends[1])};
}

// What the child still does in this program's place, in a copy of one thread of it: no memory may
// be asked for. Returns only when it can't become the other program, and tells why. Without a
// descriptor for errors, nobody hears them.
int become(const char* path, char* const* arguments, char* const* environment, int input,
           int errors, ChildProcess::Bond bond, pid_t parent) {
    if (bond == ChildProcess::Bond::ToThread &&
        (prctl(PR_SET_PDEATHSIG, SIGKILL) != 0 || getppid() != parent))
        return errno;
    const int nothing = open("/dev/null", O_WRONLY | O_CLOEXEC);
    if (nothing < 0 || dup2(input, STDIN_FILENO) < 0 || dup2(nothing, STDOUT_FILENO) < 0 ||
        dup2(errors < 0 ? nothing : errors, STDERR_FILENO) < 0 ||
        close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC) != 0)
        return errno;
    std::signal(SIGPIPE, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    execve(path, arguments, environment);
    return errno;
}

}  // namespace

Result<std::unique_ptr<ChildProcess>> ChildProcess::start(const std::string& path,
                                                          std::vector<std::string> arguments,
                                                          std::string_view input, Bond bond) {
    Pipe to_child = TRY(open_pipe());
    // Written before there is a child, it can neither wait for one nor break with it.
    fcntl(to_child.in.get(), F_SETFL, O_NONBLOCK);
    if (write(to_child.in.get(), input.data(), input.size()) != ssize_t(input.size()))
        return fail_errno(errno);
    return launch(path, std::move(arguments), std::move(to_child.out), environ, bond);
}

Result<std::unique_ptr<ChildProcess>> ChildProcess::start_apart(const std::string& path,
                                                                std::vector<std::string> arguments,
                                                                OwnedFd socket) {
    char* const nothing[] = {nullptr};
    return launch(path, std::move(arguments), std::move(socket), nothing, Bond::ToThread);
}

Result<std::unique_ptr<ChildProcess>> ChildProcess::start_unheard(
    const std::string& path, std::vector<std::string> arguments) {
    OwnedFd nothing(open("/dev/null", O_RDONLY | O_CLOEXEC));
    if (!nothing) return fail_errno(errno);
    return launch(path, std::move(arguments), std::move(nothing), environ, Bond::None,
                  /*is_heard=*/false);
}

Result<std::unique_ptr<ChildProcess>> ChildProcess::launch(const std::string& path,
                                                           std::vector<std::string> arguments,
                                                           OwnedFd input, char* const* environment,
                                                           Bond bond, bool is_heard) {
    Pipe errors = TRY(open_pipe()), failure = TRY(open_pipe());
    fcntl(errors.out.get(), F_SETFL, O_NONBLOCK);

    std::vector<char*> argv{const_cast<char*>(path.c_str())};
    for (std::string& argument : arguments)
        argv.push_back(argument.data());
    argv.push_back(nullptr);
    const pid_t parent = getpid(), pid = fork();
    if (pid < 0) return fail_errno(errno);
    if (pid == 0) {
        const int code = become(path.c_str(), argv.data(), environment, input.get(),
                                is_heard ? errors.in.get() : -1, bond, parent);
        (void)!write(failure.in.get(), &code, sizeof code);
        _exit(127);
    }
    failure.in = {};
    int code = 0;
    const bool has_failed = read(failure.out.get(), &code, sizeof code) == sizeof code;
    const int process = has_failed ? -1 : pidfd_open(pid, PIDFD_NONBLOCK);
    if (process < 0) {
        if (!has_failed) code = errno;
        kill(pid, SIGKILL);
        waitpid(pid, nullptr, 0);
        return fail(Error::from_errno(code).while_doing("start " + path));
    }
    return std::unique_ptr<ChildProcess>(new ChildProcess(pid, process, errors.out.release()));
}

ChildProcess::~ChildProcess() {
    if (!end_.empty()) return;
    // One that has got other rights goes on.
    const bool is_killed = pidfd_send_signal(process_.get(), SIGKILL, nullptr, 0) == 0;
    waitpid(pid_, nullptr, is_killed ? 0 : WNOHANG);
}

void ChildProcess::signal(int number) {
    if (end_.empty()) pidfd_send_signal(process_.get(), number, nullptr, 0);
}

Task<std::string> ChildProcess::ended() {
    while (end_.empty()) {
        siginfo_t info{};
        if (waitid(P_PIDFD, id_t(process_.get()), &info, WEXITED | WNOHANG) != 0 &&
            errno != EAGAIN) {
            end_ = "unknown end";
        } else if (info.si_pid == 0) {
            co_await process_.readable();
        } else if (info.si_code == CLD_EXITED) {
            exit_code_ = info.si_status;
            end_ = fmt::format("exit code: {}", info.si_status);
        } else {
            end_ = fmt::format("signal: {}", info.si_status);
        }
    }
    co_return end_;
}

Task<std::string> ChildProcess::heard_out(std::function<void(std::string_view)> hear) {
    (void)co_await race(read_errors(&hear), ended());
    const std::string end = co_await ended();
    (void)co_await timeout(kLastWordsLimit, read_errors(&hear));
    co_return end;
}

Task<> ChildProcess::read_errors(const std::function<void(std::string_view)>* hear) {
    std::array<uint8_t, 8192> room;
    while (const size_t count = (co_await read_some(&errors_, room)).value_or(0))
        (*hear)(as_text(Bytes(room).first(count)));
}

}  // namespace torvale
