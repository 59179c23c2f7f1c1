/*
 * Tests the parts of the desktop code that need no message bus: the single running instance, the
 * desktop entries, the browser, the state of the network and the names of keys. The first ones
 * work on temporary folders that environment variables point to. The browser and network tests
 * change mounts and interfaces, so they run in namespaces of their own and are skipped where the
 * system doesn't allow that.
 */
#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/if.h>
#include <linux/if_tun.h>
#include <sched.h>
#include <sys/ioctl.h>

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <future>

#include "async/runtime.h"
#include "async/task_scope.h"
#include "desktop/browser.h"
#include "desktop/connectivity.h"
#include "desktop/entry.h"
#include "desktop/instance.h"
#include "desktop/key_names.h"
#include "platform/network_notices.h"
#include "platform/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using testing::TemporaryFolder;

TEST(Instance, FurtherStartsTellTheFirst) {
    const TemporaryFolder home, runtime;
    setenv("XDG_RUNTIME_DIR", runtime.path.c_str(), 1);
    // Each variable is unset after its turn, so that the second one is tried without the first,
    // which activation_token() would prefer.
    for (const char* variable : {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"}) {
        setenv(variable, "raise me", 1);
        // With false, the first instance answers and the second claim gives null. With true, the
        // first goes without an answer, its lock is released, and the second claim gets an
        // instance.
        for (const bool ends : {false, true}) {  // then the next one takes its place
            auto first = Instance::claim(home.path);
            ASSERT_TRUE(first && *first) << first.error().text();
            // On a thread of its own, because claim() blocks while the first instance has to run
            // its loop.
            auto second =
                std::async(std::launch::async, [&] { return Instance::claim(home.path); });
            // The instance is moved into the coroutine, so it goes with the frame and not at the
            // end of the loop's turn.
            Runtime().run([](auto first, bool ends, auto* second) -> Task<> {
                const auto start = co_await first->next_start();
                EXPECT_EQ(start.token, "raise me");
                if (ends) co_return;
                start.answer();
                // Keeps the lock held until the second claim has its result, so that this can come
                // only from the answer.
                while (second->wait_for(0s) != std::future_status::ready)
                    co_await sleep(1ms);
            }(*std::move(first), ends, &second));
            const auto claimed = second.get();
            EXPECT_EQ(claimed && *claimed, ends);
        }
        unsetenv(variable);
    }
}

TEST(Instance, OnlyAnotherProcessCountsAsOne) {
    // No file can be created in this folder, so the claim has to fail with an error, not with the
    // null that stands for another instance.
    const auto claimed = Instance::claim("/proc/self");
    ASSERT_FALSE(claimed);
    EXPECT_THAT(claimed.error().text(), HasSubstr("open /proc/self/quillmont.lock"));
}

TEST(DesktopEntry, StartsTheProgramWhateverItsPath) {
    const TemporaryFolder config;
    setenv("XDG_CONFIG_HOME", config.path.c_str(), 1);
    const auto entry = DesktopEntry::autostart(R"(/a "b"/$c/100%/\d)");
    EXPECT_FALSE(entry.is_there());
    EXPECT_TRUE(entry.set(true));
    EXPECT_TRUE(entry.is_there());
    EXPECT_THAT(config.read("autostart/quillmont.desktop"),
                HasSubstr(R"(Exec="/a \\"b\\"/\\$c/100%%/\\\\d")"));
    // The file is there, but its Exec line names another path, so it doesn't count for this
    // program.
    EXPECT_FALSE(DesktopEntry::autostart("/elsewhere").is_there());
    const std::string file = "autostart/quillmont.desktop";
    // Stands for a line that the desktop has added. set(true) must not write the file anew, as its
    // Exec line still fits.
    const std::string delayed = config.read(file) + "X-GNOME-Autostart-Delay=10\n";
    config.write(file, delayed);
    EXPECT_TRUE(entry.set(true));
    EXPECT_EQ(config.read(file), delayed);
    EXPECT_TRUE(entry.set(false));
    EXPECT_FALSE(entry.is_there());
}

TEST(DesktopEntry, IsTheUsersOnceHeHasEditedIt) {
    const TemporaryFolder data;
    setenv("XDG_DATA_HOME", data.path.c_str(), 1);
    const auto entry = DesktopEntry::application("/here/Quillmont", "/home/quillmont/icon.png");
    EXPECT_FALSE(entry.is_edited());
    EXPECT_TRUE(entry.set(true));
    EXPECT_FALSE(entry.is_edited());
    // Another program path and another data folder alone don't make the entry the user's.
    EXPECT_TRUE(
        DesktopEntry::application(R"(/a "b"/$c/100%/\d)", "/other/quillmont/icon.png").set(true));
    EXPECT_FALSE(entry.is_edited());
    const std::string file = "applications/quillmont.desktop", own = data.read(file);
    // Each turn edits the original text in one place: the name, the command, the icon or an added
    // key. Any of them makes the entry the user's.
    for (const auto& [line, edited] : std::initializer_list<std::pair<const char*, const char*>>{
             {"Name=quillmont", "Name=VPN"},
             {"Exec=", "Exec=env QT_SCALE_FACTOR=2 "},
             {"/other/quillmont/icon.png", "/home/lock.png"},
             {"Type=", "NoDisplay=true\nType="}}) {
        std::string text = own;
        data.write(file, text.replace(text.find(line), strlen(line), edited));
        EXPECT_TRUE(entry.is_edited()) << edited;
    }
    data.write(file, "");
    EXPECT_TRUE(entry.is_edited());
}

Task<> open_a_browser_that_has_much_to_say() {
    const TemporaryFolder folder;  // with what stands in for the system's way to a browser
    // The script marks itself as shown only after it has written 200000 bytes of warnings. That is
    // more than the 65536 a Linux pipe holds by default, so it would get stuck if nobody read
    // them.
    folder.write("open", fmt::format("#!/bin/sh\nhead -c 200000 /dev/zero >&2 && echo > {}/shown\n",
                                     folder.path.string()));
    // Covers the system's xdg-open, so this may run only in a mount namespace of its own.
    testing::shell(fmt::format("chmod +x {0}/open && mount --bind {0}/open /usr/bin/xdg-open",
                               folder.path.string()));
    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    EXPECT_TRUE(open_in_browser(scope, "http://web.example/", [] { ADD_FAILURE(); }));
    const auto is_shown = [&] { return std::filesystem::exists(folder.path / "shown"); };
    for (int i = 0; i < 1000 && !is_shown(); ++i)
        co_await sleep(std::chrono::milliseconds(10));
    EXPECT_TRUE(is_shown());
}

TEST(Browser, MayWriteAnyAmountOfWarnings) {
    bool is_allowed = false;
    const bool has_network = testing::in_own_network([&] {
        is_allowed = unshare(CLONE_NEWNS) == 0;
        if (!is_allowed) return;
        // Without this, the bind mount could spread from the new namespace to the one it was
        // copied from.
        testing::shell("mount --make-rprivate /");
        Runtime().run(open_a_browser_that_has_much_to_say());
    });
    if (!has_network || !is_allowed) GTEST_SKIP();
}

TEST(Connectivity, ChangesAreTold) {
    const bool could = testing::in_own_network([] {
        Runtime().run([]() -> Task<> {
            // Opened before the first change, so that the notice of it can't be missed.
            const auto notices = *NetworkNotices::open();
            // The peer v1 goes up first, as a veth device is running only while both ends are up.
            testing::shell(
                "ip link add v0 type veth peer name v1 && ip link set v1 up && "
                "ip addr add 10.0.0.1/24 dev v0 && ip link set v0 up");
            co_await notices->next();
            EXPECT_FALSE(Connectivity::now().vpn);

            // Has to stay open during the check: the device exists only as long as this
            // descriptor. A TUN device is point-to-point, which is what counts as a VPN.
            const OwnedFd device(open("/dev/net/tun", O_RDWR));
            ifreq request{.ifr_ifrn = {"vpn"}, .ifr_ifru = {.ifru_flags = IFF_TUN}};
            EXPECT_EQ(ioctl(device.get(), TUNSETIFF, &request), 0);
            testing::shell("ip addr add 10.1.0.1/24 dev vpn && ip link set vpn up");
            co_await notices->next();
            EXPECT_TRUE(Connectivity::now().vpn);
        }());
    });
    if (!could) GTEST_SKIP();
}

TEST(KeyNames, AreThoseOnTheKeys) {
    // Takes the ends of the ranges: A to Z is 0x04 to 0x1d, and the digits go from 1 at 0x1e to 0
    // at 0x27. A usage without a name gives its number in hex.
    for (const auto& [usage, name] :
         std::initializer_list<std::pair<uint32_t, const char*>>{{0x70004, "A"},
                                                                 {0x7001d, "Z"},
                                                                 {0x7001e, "1"},
                                                                 {0x70027, "0"},
                                                                 {0x70044, "F11"},
                                                                 {0x70059, "Num 1"},
                                                                 {0x70062, "Num 0"},
                                                                 {0x70068, "F13"},
                                                                 {0x70029, "Esc"},
                                                                 {0x7009a, "0x7009a"}})
        EXPECT_EQ(key_name(usage), name);
}

}  // namespace
}  // namespace torvale
