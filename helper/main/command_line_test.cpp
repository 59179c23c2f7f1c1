#include "main/command_line.h"

#include <gtest/gtest.h>

namespace torvale {
namespace {

TEST(CommandLine, RefusesWhatIsNoCommand) {
    struct Case {
        std::vector<std::string> arguments;
        std::string error;
    };
    const std::string install = "install takes exactly --owner-pid <pid>";
    const std::string process = "--owner-pid is not a process ID";
    for (const Case& c : std::initializer_list<Case>{
             {{}, "the helper service was registered without an owner; reinstall it"},
             {{"install"}, install},
             {{"install", "--owner-sid", "42"}, install},
             {{"install", "--owner-pid", "42", "x"}, install},
             {{"install", "--owner-pid", ""}, process},
             {{"install", "--owner-pid", "0"}, process},
             {{"install", "--owner-pid", "-1"}, process},
             {{"install", "--owner-pid", "12a"}, process},
             {{"install", "--owner-pid", "4294967296"}, process},
             {{"INSTALL", "--owner-pid", "42"}, "unknown helper command: INSTALL"},
             {{"uninstall", "now"}, "unknown helper command: uninstall"},
             {{"--owner-sid", "0"}, "--owner-sid is not a user SID"}}) {
        const auto command = read_command_line(c.arguments);
        ASSERT_FALSE(command) << c.error;
        EXPECT_EQ(command.error().text(), c.error);
    }
    const auto good = read_command_line(std::vector<std::string>{"install", "--owner-pid", "+42"});
    EXPECT_EQ(std::get<InstallCommand>(good.value()).owner_process, 42);
}

TEST(Report, NamesTheFailingStepFirst) {
    const Error denied = Error::from_errno(1);
    EXPECT_EQ(report(Error(ErrorKind::Other, "no")), "Error: no\n");
    EXPECT_EQ(report(denied.while_doing("open it")),
              "Error: open it\n\nCaused by:\n    Operation not permitted (os error 1)\n");
    EXPECT_EQ(report(denied.while_doing("open it").while_doing("start")),
              "Error: start\n\nCaused by:\n    0: open it\n"
              "    1: Operation not permitted (os error 1)\n");
}

}  // namespace
}  // namespace torvale
