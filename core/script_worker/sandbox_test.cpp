#include "script_worker/sandbox.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <functional>
#include <new>
#include <utility>

namespace torvale::script_worker {
namespace {

constexpr uid_t kPerson = 61234;  // users' numbers need no accounts

int map(int file, int flags) {
    return mmap(nullptr, 4096, PROT_READ, flags, file, 0) == MAP_FAILED ? -1 : 0;
}

// Each is refused, for root as for an ordinary user.
TEST(Sandbox, LeavesNothingOfTheSystem) {
    const std::pair<const char*, std::function<int()>> attempts[] = {
        {"read", [] { return open("/etc/passwd", O_RDONLY); }},
        {"write", [] { return open("/tmp/script", O_CREAT | O_WRONLY, 0600); }},
        {"look",
         [] {
             struct stat about;
             return stat("/etc/passwd", &about);
         }},
        {"connect", [] { return socket(AF_INET, SOCK_STREAM, 0); }},
        {"talk", [] { return socket(AF_UNIX, SOCK_STREAM, 0); }},
        {"signal", [] { return kill(getppid(), 0); }},
        {"signal a thread", [] { return int(syscall(SYS_tgkill, getppid(), getppid(), 0)); }},
        {"signal by a file", [] { return fcntl(0, F_SETOWN, getppid()); }},
        {"choose that signal", [] { return fcntl(0, F_SETSIG, SIGKILL); }},
        {"share memory", [] { return map(-1, MAP_SHARED | MAP_ANONYMOUS); }},
        {"keep a file's memory", [] { return map(memfd_create("", 0), MAP_PRIVATE); }},
        {"make room for files", [] { return close(3); }},
        {"fork", [] { return fork(); }},
        {"run", [] { return execl("/bin/true", "true", nullptr); }},
        {"become root", [] { return setuid(0); }},
    };
    for (const uid_t user : {getuid(), kPerson}) {
        for (const auto& [name, attempt] : attempts) {
            const pid_t child = fork();
            if (child == 0) {
                if (user != getuid() && setresuid(user, user, user) != 0) _exit(0);
                give_up_rights(1 << 20);
                _exit(attempt() == -1 && (errno == EPERM || errno == EACCES) ? 0 : 1);
            }
            int status = -1;
            waitpid(child, &status, 0);
            EXPECT_EQ(status, 0) << name << " as user " << user;
        }
    }
}

TEST(Sandbox, HasFewFilesInMemory) {
    const pid_t child = fork();
    if (child == 0) {
        give_up_rights(1 << 20);
        int count = 0;
        while (memfd_create("", 0) >= 0)
            ++count;
        _exit(count);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), 4);
}

}  // namespace
}  // namespace torvale::script_worker
