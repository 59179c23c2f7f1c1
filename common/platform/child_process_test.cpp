/*
 * Checks that dropping a child process doesn't hang when this program lacks the right to kill it.
 */
#include "platform/child_process.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <csignal>

#include "async/runtime.h"

namespace torvale {
namespace {

Task<> leave_one_with_other_rights() {
    const uid_t nobody = 65534;
    auto child = *ChildProcess::start("/bin/sleep", {"60"}, "");
    const pid_t pid = child->pid();
    const auto before = Clock::now();
    // The saved id stays 0, which lets the program become root again below; with the other two at
    // nobody, it may not signal root's sleep.
    EXPECT_EQ(setresuid(nobody, nobody, 0), 0);
    child.reset();
    EXPECT_EQ(setresuid(0, 0, 0), 0);
    EXPECT_LT(Clock::now() - before, std::chrono::seconds(5));
    EXPECT_EQ(kill(pid, SIGKILL), 0);
    co_return;
}

// As the one that asks an administrator for his password.
TEST(ChildProcess, IsntWaitedForWhereItCannotBeEnded) {
    if (getuid() != 0) GTEST_SKIP() << "only root can change users";
    Runtime().run(leave_one_with_other_rights());
}

}  // namespace
}  // namespace torvale
