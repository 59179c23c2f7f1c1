/*
 * Compares the machine's answers with facts that the tests bring about themselves: memory just
 * filled, a time zone just set, a host name just given. The bounds for memory are wide, as other
 * allocations count too.
 */
#include "platform/machine.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

namespace torvale {
namespace {

using namespace std::chrono_literals;

TEST(Machine, AnswersInBytesAndSeconds) {
    const uint64_t before = process_memory()->anonymous;
    // Filling with ones touches each page; memory merely reserved would not count as resident.
    const std::vector<char> used(50'000'000, 1);
    asm volatile("" ::"g"(used.data()) : "memory");  // or the compiler leaves it out
    const uint64_t more = process_memory()->anonymous - before;
    EXPECT_GT(more, 45'000'000u);
    EXPECT_LT(more, 500'000'000u);  // sanitizers add some of their own
    EXPECT_GT(*available_memory(), 1'000'000u);

    // The sign is reversed in this notation: "-2" is two hours ahead of UTC. Summer time adds one,
    // and day 200 falls in July, between the changes of March and October.
    setenv("TZ", "TEST-2SUMMER,M3.5.0,M10.5.0", 1);
    const std::chrono::system_clock::time_point january_1970{};
    EXPECT_EQ(local_utc_offset(january_1970 + 24h), 2h);
    EXPECT_EQ(local_utc_offset(january_1970 + 200 * 24h), 3h);
    unsetenv("TZ");

    EXPECT_TRUE(is_own_address(*IpAddress::parse("127.0.0.9")));
    EXPECT_TRUE(is_own_address(*IpAddress::parse("::1")));
    EXPECT_FALSE(is_own_address(*IpAddress::parse("192.0.2.1")));

    EXPECT_EQ(set_system_time(january_1970 - 1s).error().kind, ErrorKind::InvalidInput);
}

TEST(Machine, IsCalledByTheFirstPartOfItsName) {
    bool is_allowed = false;
    // `unshare` affects the calling thread alone, so the new host name stays with this thread.
    std::thread([&] {
        is_allowed = unshare(CLONE_NEWUTS) == 0;
        for (const std::string host : {"pc.corp.example", "pc"}) {
            if (!is_allowed) break;
            sethostname(host.data(), host.size());
            EXPECT_EQ(computer_name(), "pc");
        }
    }).join();
    if (!is_allowed) GTEST_SKIP() << "needs a host name of its own";
}

}  // namespace
}  // namespace torvale
