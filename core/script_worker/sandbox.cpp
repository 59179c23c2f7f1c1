#include "script_worker/sandbox.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/audit.h>
#include <linux/capability.h>
#include <linux/filter.h>
#include <linux/landlock.h>
#include <linux/seccomp.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstddef>
#include <system_error>
#include <vector>

namespace torvale::script_worker {
namespace {

constexpr uid_t kNobody = 65534;
constexpr int kFiles = 64;    // and as many that are sent and not received yet
constexpr int kOwnFiles = 4;  // as many as a message brings or takes; a power of two
constexpr uint64_t kOwnMemory = 48 * 1024 * 1024;  // of the engine, before a script comes

// Memory, threads of its own, time, and what is open already: the rest of the system answers "not
// permitted".
constexpr int kAllowed[] = {
    SYS_brk,          SYS_clock_getres,   SYS_clock_gettime,   SYS_clock_nanosleep,
    SYS_exit,         SYS_exit_group,     SYS_futex,           SYS_getcpu,
    SYS_getpid,       SYS_getrandom,      SYS_getrusage,       SYS_gettid,
    SYS_gettimeofday, SYS_lseek,          SYS_madvise,         SYS_membarrier,
    SYS_memfd_create, SYS_mprotect,       SYS_mremap,          SYS_munmap,
    SYS_nanosleep,    SYS_poll,           SYS_ppoll,           SYS_pread64,
    SYS_read,         SYS_recvmsg,        SYS_restart_syscall, SYS_rseq,
    SYS_rt_sigaction, SYS_rt_sigprocmask, SYS_rt_sigreturn,    SYS_sched_getaffinity,
    SYS_sched_yield,  SYS_sendmsg,        SYS_set_robust_list, SYS_sigaltstack,
    SYS_sysinfo,      SYS_time,           SYS_uname,           SYS_write,
    SYS_writev,
};

// Calls that are allowed where these bits of one argument have this value.
struct Condition {
    int call;
    int argument;
    uint32_t bits;
    uint32_t value;
};

[[noreturn]] void fail_with_errno(const char* what) {
    throw std::system_error(errno, std::generic_category(), what);
}

// The core may run as root, or have rights for the network device.
void drop_identity() {
    prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_CLEAR_ALL, 0, 0, 0);
    if (geteuid() == 0) {
        // In a container there may be no other user to become.
        (void)setgroups(0, nullptr);
        (void)setresgid(kNobody, kNobody, kNobody);
        (void)setresuid(kNobody, kNobody, kNobody);
    }
    __user_cap_header_struct head{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct none[_LINUX_CAPABILITY_U32S_3] = {};
    if (syscall(SYS_capset, &head, none) != 0) fail_with_errno("give up capabilities");
    // The kernel forgets who is to end with his parent when he becomes another user.
    if (prctl(PR_SET_PDEATHSIG, SIGKILL) != 0) fail_with_errno("end with the parent");
    if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0) fail_with_errno("gain no rights");
}

// A second wall in front of the files; older systems don't have it.
void leave_files() {
    landlock_ruleset_attr everything{.handled_access_fs = (LANDLOCK_ACCESS_FS_MAKE_SYM << 1) - 1};
    const long rules =
        syscall(SYS_landlock_create_ruleset, &everything, sizeof everything.handled_access_fs, 0);
    if (rules < 0) return;
    if (syscall(SYS_landlock_restrict_self, rules, 0) != 0) fail_with_errno("leave the files");
    close(int(rules));
}

void filter_system_calls() {
    constexpr uint32_t kDeny = SECCOMP_RET_ERRNO | EPERM;
    std::vector<sock_filter> filter = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, arch)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AUDIT_ARCH_X86_64, 1, 0),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
    };
    for (const int call : kAllowed) {
        filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, uint32_t(call), 0, 1));
        filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    }
    const Condition conditions[] = {
        // Signals reach this process alone: the user's others may have the same rights.
        {SYS_tgkill, 0, UINT32_MAX, uint32_t(getpid())},
        {SYS_fcntl, 1, UINT32_MAX, F_ADD_SEALS},
        {SYS_fcntl, 1, UINT32_MAX, F_GET_SEALS},
        // No limit counts memory that is shared, and what is mapped outlives its descriptor.
        {SYS_mmap, 3, MAP_SHARED | MAP_ANONYMOUS, MAP_ANONYMOUS},
        {SYS_close, 0, ~uint32_t(kOwnFiles - 1), kFiles - kOwnFiles},
        // Threads are allowed, processes aren't.
        {SYS_clone, 0, CLONE_THREAD, CLONE_THREAD},
    };
    for (const auto& [call, argument, bits, value] : conditions) {
        const auto place = uint32_t(offsetof(seccomp_data, args) + 8 * size_t(argument));
        filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, uint32_t(call), 0, 5));
        filter.push_back(BPF_STMT(BPF_LD | BPF_W | BPF_ABS, place));
        filter.push_back(BPF_STMT(BPF_ALU | BPF_AND | BPF_K, bits));
        filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, value, 0, 1));
        filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
        filter.push_back(BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)));
    }
    // The flags of this newer call can't be seen from here; without it, the older one is used.
    filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_clone3, 0, 1));
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS));
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, kDeny));
    const sock_fprog program{.len = uint16_t(filter.size()), .filter = filter.data()};
    if (syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, 0, &program) != 0)
        fail_with_errno("filter system calls");
}

// Files may live in memory, and no limit counts those: so all places for them are taken but a few,
// and can't be given back. A lower limit would also hold for what the user's other programs send.
void take_up_files() {
    int file;
    do
        file = dup(STDIN_FILENO);
    while (file >= 0 && file < kFiles - kOwnFiles);
    if (file >= 0) close(file);
}

void set_limit(int what, uint64_t most) {
    const rlimit limit{most, most};
    if (setrlimit(__rlimit_resource(what), &limit) != 0) fail_with_errno("set a limit");
}

}  // namespace

void give_up_rights(uint64_t memory) {
#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)  // they reserve terabytes
    set_limit(RLIMIT_DATA, memory + kOwnMemory);
#endif
    set_limit(RLIMIT_FSIZE, memory + kOwnMemory);
    set_limit(RLIMIT_CORE, 0);
    set_limit(RLIMIT_NOFILE, kFiles);
    drop_identity();
    leave_files();
    take_up_files();
    filter_system_calls();
}

}  // namespace torvale::script_worker
