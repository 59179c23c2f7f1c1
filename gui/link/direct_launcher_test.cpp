/*
 * Drives the launcher with real processes, sockets and time, so the core program must lie built
 * beside the test program. The first test leads one Core through start, restart, a sudden death
 * and a close. The second starts a script that fails, and checks what the user would read about
 * it. The last lets other connections reach the socket before the core does. Each test runs in a
 * runtime folder of its own through run_for_real.
 */
#include "link/direct_launcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "ipc/endpoint.h"
#include "ipc/stats.h"
#include "link/core.h"
#include "link/core_stream.h"
#include "platform/local_socket.h"
#include "platform/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;

// The link /proc/self/exe names the running test program, so the folder is right wherever the test
// is started from.
std::string built(const char* program) {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename(program);
}

template <class Test>
void run_for_real(Test test) {
    const testing::TemporaryFolder folder;
    // Set before the loop runs, so that the sockets of the test and of the children, which inherit
    // the variable, are in the fresh folder and not in that of a running program.
    setenv("XDG_RUNTIME_DIR", folder.path.c_str(), 1);
    Runtime runtime;
    runtime.run([](Test* test) -> Task<> {
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        co_await (*test)(scope);
    }(&test));
}

// Remembers which process it started last.
struct NotingLauncher : DirectLauncher {
    using DirectLauncher::DirectLauncher;

    // A failed start returns at CO_TRY and leaves the pid of the one before.
    Task<Result<std::unique_ptr<CoreProcess>>> start(Request request) override {
        auto process = CO_TRY(co_await DirectLauncher::start(std::move(request)));
        newest = process->pid();
        co_return process;
    }

    pid_t newest = 0;
};

TEST(DirectLauncher, RunsTheRealCore) {
    run_for_real([](TaskScope scope) -> Task<> {
        const testing::TemporaryFolder home;
        const auto launcher = std::make_shared<NotingLauncher>(scope, built("QuillmontCore"));
        const auto core = std::make_shared<Core>(scope, launcher);
        const auto started = co_await core->start();
        EXPECT_TRUE(started) << started.error().text();
        if (!started) co_return;
        const auto connection = started->session->connection;
        EXPECT_EQ(connection->hello().engine.state, ipc::EngineStatus::State::Created);
        EXPECT_TRUE(co_await connection->call<ipc::CoreInit>({.home = home.path}));
        CoreStream<ipc::EngineState> states(connection);
        EXPECT_EQ((co_await states.next())->snapshot->state, ipc::EngineStatus::State::Initialized);
        const auto applied = co_await connection->call<ipc::ConfigApply>();  // there is no profile
        EXPECT_TRUE(!applied && applied.error().find<CoreRefusal>());

        // The stream still belongs to the first connection, so after the restart it has to run dry
        // and end with NotConnected rather than go on with the new core.
        EXPECT_TRUE(co_await core->restart());
        auto state = co_await states.next();
        while (state)  // it may have told how it ended
            state = co_await states.next();
        EXPECT_EQ(state.error().kind, ErrorKind::NotConnected);

        // This hits the core that the restart brought, as the launcher has noted its pid. The loss
        // must be reported before the next start is tried.
        kill(launcher->newest, SIGKILL);
        EXPECT_TRUE(co_await core->next_loss());
        EXPECT_TRUE(co_await core->start());
        EXPECT_TRUE(co_await core->close());
        // Signal 0 only asks whether the pid exists. It would still succeed for a dead child that
        // nobody has waited for, so -1 shows that close also reaped it.
        EXPECT_EQ(kill(launcher->newest, 0), -1);
    });
}

TEST(DirectLauncher, TellsWhyAProgramDidNotBecomeACore) {
    run_for_real([](TaskScope scope) -> Task<> {
        const testing::TemporaryFolder folder;
        // The script takes the token line first, as a core would, then complains on its error
        // output and ends with 3.
        folder.write("broken", "#!/bin/sh\nread token; echo no library >&2; exit 3");
        const std::string path = folder.path / "broken";
        auto core = std::make_shared<Core>(scope, std::make_shared<DirectLauncher>(scope, path));
        // The file has no right to be executed yet, so the start itself fails. Once the right is
        // given, the program runs and the error tells of its end instead.
        EXPECT_EQ((co_await core->start()).error().kind, ErrorKind::PermissionDenied);
        std::filesystem::permissions(path, std::filesystem::perms::owner_all);
        const auto started = co_await core->start();
        EXPECT_THAT(started.error().text(), HasSubstr("exit code: 3, after saying: no library"));
    });
}

// Connects as a stranger would, and says nothing or something wrong.
OwnedFd intrude(const std::string& address, std::string_view says) {
    const auto where = ipc::read_endpoint(address, ipc::runtime_folder());
    OwnedFd stranger = *connect_locally(std::get<ipc::SocketPath>(*where).path);
    EXPECT_EQ(write(stranger.get(), says.data(), says.size()), ssize_t(says.size()));
    return stranger;
}

TEST(CoreSocket, StrangersDoNotHoldUpTheCore) {
    struct Intruded : DirectLauncher {
        using DirectLauncher::DirectLauncher;
        // This is no coroutine: the strangers connect during the call itself, before the returned
        // task starts the core, and so stand ahead of it in the socket's queue.
        Task<Result<std::unique_ptr<CoreProcess>>> start(Request request) override {
            for (int i = 0; i < 3; ++i)  // one after the other they would take too long
                strangers.push_back(intrude(request.address, ""));
            strangers.push_back(intrude(request.address, std::string(100, 'x')));
            // The length of 4 is given because the literal would otherwise end at its first zero
            // byte. The prefix is 16 in little-endian order, and 16 + 36 = 52 bytes follow it.
            strangers.push_back(
                intrude(request.address, std::string("\x10\0\0\0", 4) + std::string(16 + 36, 'x')));
            return DirectLauncher::start(std::move(request));
        }
        // Keeps the connections open during the start; a closed one would be noticed at once and
        // hold nobody up.
        std::vector<OwnedFd> strangers;
    };
    run_for_real([](TaskScope scope) -> Task<> {
        const auto launcher = std::make_shared<Intruded>(scope, built("QuillmontCore"));
        const auto core = std::make_shared<Core>(scope, launcher);
        EXPECT_TRUE(co_await core->start());
        EXPECT_TRUE(co_await core->close());
    });
}

}  // namespace
}  // namespace torvale
