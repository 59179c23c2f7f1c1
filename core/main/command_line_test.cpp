#include "main/command_line.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace torvale {
namespace {

TEST(CommandLine, ErrorsNameTheirCauseAndTheUsageFollows) {
    struct Case {
        std::vector<std::string> arguments;
        std::string error;
    };
    for (const Case& c : std::initializer_list<Case>{
             {{}, "Arguments error\n"},
             {{"-t", "--config"}, "[ERROR] -c needs a value\n\nUsage: torvale -t "},
             {{"-t", "-c", "a.yaml", "-x"}, "[ERROR] an argument -t does not take\n\n"},
             {{"-t", "--android"}, "[ERROR] -t needs -c <file>\n\n"},
             {{"run", "--bogus", "-h"},
              "[ERROR] unexpected argument --bogus\n\nUsage: torvale run"},
             {{"run", "-f"}, "[ERROR] -f needs a value\n\n"},
             {{"run"}, "[ERROR] no home directory is known; pass -d\n\n"},
             {{"run", "--memory-limit", "512MB"},
              "[ERROR] --memory-limit: invalid byte count 512MB\n\n"},
             {{"run", "--memory-limit", "18446744073709551616"},
              "[ERROR] --memory-limit: invalid byte count 18446744073709551616\n\n"}}) {
        const Command command = read_command_line(c.arguments, {}, false);
        const auto* exit = std::get_if<PrintAndExit>(&command);
        ASSERT_TRUE(exit) << c.error;
        EXPECT_EQ(exit->error.substr(0, c.error.size()), c.error);
        EXPECT_EQ(exit->status, 1);
    }
}

TEST(CommandLine, LaterValuesWinAndHelpEndsTheReading) {
    auto command =
        read_command_line(std::vector<std::string>{"-t", "-c", "a", "-c", "b"}, {}, false);
    EXPECT_EQ(std::get<CheckRequest>(command).profile, "b");
    command = read_command_line(std::vector<std::string>{"run", "-h", "--bogus"}, {}, false);
    EXPECT_EQ(std::get<PrintAndExit>(command).status, 0);
    command =
        read_command_line(std::vector<std::string>{"run", "--memory-limit", "+1024"}, "/h", false);
    EXPECT_EQ(std::get<StandaloneArgs>(command).memory_limit, 1024u);
    EXPECT_EQ(std::get<StandaloneArgs>(command).directory, "/h/.config/torvale");
}

TEST(CommandLine, TellsPeopleHowToUseIt) {
    struct Case {
        std::vector<std::string> arguments;
        bool is_terminal;
        int status;
    };
    for (const Case& c : std::initializer_list<Case>{
             {{}, true, 1}, {{"--help"}, false, 0}, {{"-h"}, true, 0}, {{"endpoint"}, true, 1}}) {
        const Command command = read_command_line(c.arguments, {}, c.is_terminal);
        const auto& exit = std::get<PrintAndExit>(command);
        EXPECT_NE((exit.status ? exit.error : exit.out).find("Usage: "), std::string::npos);
        EXPECT_EQ(exit.status, c.status);
    }
    const Command hosted = read_command_line(std::vector<std::string>{"endpoint"}, {}, false);
    EXPECT_EQ(std::get<HostedArgs>(hosted).endpoint, "endpoint");
}

TEST(CommandLine, TheTokenIsOneExactLine) {
    const std::string token = "0123456789abcdef0123456789abcdef";
    struct Case {
        std::string input;
        std::string error;  // empty: accepted
    };
    for (const Case& c : std::initializer_list<Case>{{token, ""},
                                                     {token + "\n", ""},
                                                     {token + "\r\nmore", ""},
                                                     {"", "missing"},
                                                     {"\n", "malformed"},
                                                     {" " + token, "malformed"},
                                                     {token + "0\n", "malformed"},
                                                     {token.substr(1) + "\n", "malformed"},
                                                     {token.substr(1) + "F\n", "malformed"},
                                                     {token.substr(1) + "\xff\n", "unreadable"}}) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        ASSERT_EQ(write(ends[1], c.input.data(), c.input.size()), ssize_t(c.input.size()));
        close(ends[1]);
        const auto read = read_session_token(ends[0]);
        if (c.error.empty())
            EXPECT_EQ(std::get<std::string>(read), token);
        else
            EXPECT_EQ(std::get<const char*>(read), c.error);
        close(ends[0]);
    }
}

}  // namespace
}  // namespace torvale
